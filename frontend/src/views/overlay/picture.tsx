import {useAnswer} from '../../core/answer';
import {invoke} from '../../core/api';
import type {Commands} from '../../core/commands';
import type {GpuProfile, UpscalerState} from '../../core/records';
import {Empty, Percentage, Row, Select, Setting, Switch} from '../../parts/controls';

const lights: readonly (readonly [GpuProfile['neuralPreset'], string])[] = [
    ['off', 'As the game draws it'], ['natural', 'Natural'], ['balanced', 'Balanced'], ['cinematic', 'Cinematic'],
    ['custom', 'My own'],
];
const shares = [
    ['neuralIntensity', 'Strength'], ['neuralLocalTone', 'Light and shade'], ['neuralStructure', 'Fine structure'],
    ['neuralSkinHudProtect', 'Leave faces and menus alone'],
] as const;

function Look({state: {profile, upscaler}, look}: {state: UpscalerState; look: () => Promise<void>}) {
    const shown = {...profile, sharpness: upscaler.active!.sharpness};
    const tune = (change: Parameters<Commands['overlay_upscaler_tune']>[0]) =>
        invoke('overlay_upscaler_tune', change).finally(look);
    const slider = (name: 'sharpness' | typeof shares[number][0], label: string) => (
        <Percentage key={name} label={label} value={shown[name]} change={value => tune({[name]: value})} />
    );
    return (
        <>
            {slider('sharpness', 'Sharpness')}
            <Setting label="Compare" hint="The left half stays as the game draws it">
                <Switch isOn={profile.splitCompare} change={splitCompare => tune({splitCompare})} />
            </Setting>
            <Setting label="Light">
                <Select value={profile.neuralPreset} options={lights}
                    change={neuralPreset => tune({neuralPreset})} />
            </Setting>
            {profile.neuralPreset !== 'off' && shares.map(([name, label]) => slider(name, label))}
        </>
    );
}

/// The game's picture, drawn anew above it. It is hidden while the overlay is open.
export function OverlayPicture() {
    const {answer, refusal, look} = useAnswer(() => invoke('overlay_upscaler_status'), [], 1);
    const now = answer.value;
    if (!now) return refusal.value ? <Empty title={refusal.value} /> : null;
    const {active, hardware} = now.upscaler, isOn = now.attachedToCurrent && !active?.lastError;
    const turn = (enabled: boolean) => invoke('overlay_upscaler_toggle', {enabled}).finally(look);
    const said = refusal.value || (now.attachedToCurrent && active?.lastError);
    return (
        <div class="sections">
            <section class="settings">
                {hardware.wgcD3d11Supported ? (
                    <Setting label="Sharper picture"
                        hint={isOn ? 'You see it back in the game.' : 'Draws the game’s window anew. No file changes.'}>
                        <Switch isOn={isOn} change={turn} />
                    </Setting>
                ) : <Row label="Sharper picture" hint="This desktop does not let Tolvu draw above games." />}
                {isOn && <Look state={now} look={look} />}
            </section>
            {said && <p role="status" class="soft">{said}</p>}
            {isOn && <p class="soft">On the game’s page, Launch options can switch it on at every Play.</p>}
        </div>
    );
}
