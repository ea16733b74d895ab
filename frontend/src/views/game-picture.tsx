import {useSignal, type Signal} from '@preact/signals';
import {useEffect, useRef} from 'preact/hooks';
import {useAnswer} from '../core/answer';
import {invoke, Refusal} from '../core/api';
import type {Commands} from '../core/commands';
import type {PackTuning, PictureReport} from '../core/records';
import {path} from '../core/route';
import {count, joined} from '../core/words';
import type {Game} from '../library/games';
import {Button} from '../parts/button';
import {Progress, Row, Select, Setting, Slider, Switch} from '../parts/controls';
import {ask} from '../parts/dialog';
import {FileList} from '../parts/file-list';

interface Props {
    gameId: string;
    report: Signal<PictureReport>;
}

type Change = Omit<Parameters<Commands['exe_rtx_set_auto_upscale']>[0], 'gameId'>;
type Command = 'exe_rtx_restore_original_dlls' | 'exe_rtx_apply_experimental_pack' | 'exe_rtx_remove_experimental_pack';

const doing = ({gameId, report}: Props, command: Command) => async () => {
    report.value = await invoke(command, {gameId});
};

const qualities = [
    ['native-aa', 'Native'], ['ultra-quality', 'Ultra quality'], ['quality', 'Quality'], ['balanced', 'Balanced'],
    ['performance', 'Performance'],
] as const;

/// The picture that is drawn above the game's window from Play on.
function DrawnAnew({gameId, report}: Props) {
    const {autoAttachUpscaler: enabled, qualityPreset, sharpness} = report.value.settings;
    const save = async (change: Partial<Change>) => {
        report.value = await invoke('exe_rtx_set_auto_upscale', {gameId, enabled, ...change});
    };
    return (
        <>
            <Setting label="Sharper picture"
                hint="From Play on, the game’s window is drawn anew: sharper and with better light. No file changes.">
                <Switch isOn={enabled} change={enabled => save({enabled})} />
            </Setting>
            {enabled && (
                <>
                    <Setting label="Sharpness" hint={sharpness === null ? 'As for all games' : `${sharpness} %`}>
                        <Slider label="Sharpness" value={sharpness ?? 75} change={sharpness => save({sharpness})} />
                    </Setting>
                    <Setting label="Preset" hint="Stands in the overlay. The picture stays as large as the window.">
                        <Select value={qualityPreset ?? ''} change={preset => preset && save({qualityPreset: preset})}
                            options={qualityPreset ? qualities : [['', 'As for all games'], ...qualities]} />
                    </Setting>
                </>
            )}
        </>
    );
}

/// Nobody has looked at the archive that a connection would bring.
const explained = (refusal: Refusal) => (refusal.code !== 'not_reviewed' ? refusal
    : new Refusal(`${refusal.message} Nobody has reviewed the newer libraries for Tolvu yet, so none are installed.`));

/// Newer libraries in the place of the game's own. They may have to be fetched first.
function Upgrade({gameId, report}: Props) {
    const state = useSignal<'' | 'working' | 'cancelled'>('');
    const {upgradableCount, backupPresent, streamlineSdkReady} = report.value;
    const version = report.value.settings.dlssUpgradedVersion;
    const upgrade = async () => {
        state.value = 'working';
        try {
            report.value = await invoke('exe_rtx_apply_dlss_upgrade', {gameId});
        } catch (refusal) {
            if (state.peek() !== 'cancelled') throw explained(refusal as Refusal);
        } finally {
            state.value = '';
        }
    };
    const cancel = async () => {
        await invoke('cancel_library_move', {gameId});
        state.value = 'cancelled';
    };
    const news = 'NVIDIA’s RTX cards draw a better picture with them. The game’s own ones are kept.';
    return (
        <>
            <Row label="Newer libraries"
                hint={joined(' ', !!version && `The game has ${version}.`,
                    upgradableCount > 0 ? news : !version && 'The game has the newest ones.')}>
                <span class="buttons">
                    {backupPresent && (
                        <Button icon="back" act={doing({gameId, report}, 'exe_rtx_restore_original_dlls')}>
                            Put the game’s own back
                        </Button>
                    )}
                    {upgradableCount > 0 && <Button icon="downloads" act={upgrade}>Put them in</Button>}
                </span>
            </Row>
            {state.value && (
                <div class="movement">
                    <div class="job-progress">
                        <Progress label="Newer libraries" />
                        <small>{streamlineSdkReady ? 'Replacing them…' : 'Fetching them, up to 310 MB…'}</small>
                    </div>
                    <Button act={cancel}>Cancel</Button>
                </div>
            )}
        </>
    );
}

/// What the game brings to draw its picture, and what can be done about it.
function Libraries({game, gameId, report}: Props & {game: Game}) {
    const {dlssTargets, otherUpscalers, antiCheatDetected, dllUpgradeAllowed, backupPresent} = report.value;
    const names = dlssTargets.map(({relativePath, featureLabel}) => `${relativePath}: ${featureLabel}`);
    const why = antiCheatDetected.length
        ? `${antiCheatDetected.join(', ')} guards this game. Other files in it could cost you your account, so Tolvu `
            + 'changes none.'
        : game.entry!.managed ? 'Tolvu installed this game and keeps its files as they were published.'
        : 'They are for 32-bit programs. There are no newer ones.';
    return (
        <>
            {names.length + otherUpscalers.length > 0 && (
                <Row label="The game has"
                    hint={joined(', ', names.length > 0 && 'NVIDIA DLSS', ...otherUpscalers)} />
            )}
            {names.length > 0 && <FileList title={count(names.length, 'library', 'libraries')} files={names} />}
            {dllUpgradeAllowed || backupPresent ? <Upgrade gameId={gameId} report={report} />
                : names.length > 0 && <Row label="Newer libraries" hint={why} />}
        </>
    );
}

const looks = [
    ['anti-slop-balanced', 'Balanced'], ['natural', 'Natural'], ['cinematic', 'Cinematic'], ['custom', 'My own'],
] as const;
const frames = [['off', 'None'], ['2x', 'Twice'], ['3x', 'Three times'], ['4x', 'Four times']] as const;
const keys = [['F6', 'F6'], ['F7', 'F7'], ['F8', 'F8']] as const;
const shares = [
    ['neuralIntensity', 'Strength'], ['localTone', 'Light and shade'], ['structureIntensity', 'Fine structure'],
    ['skinUiProtection', 'Leave faces and menus alone'], ['modelScalePercent', 'Detail, for more work'],
] as const;

function Tuning({gameId, report}: Props) {
    const tuning = report.value.settings.experimentalTuning;
    const save = async (change: Partial<PackTuning>) => {
        report.value = await invoke('exe_rtx_save_experimental_tuning', {gameId, tuning: {...tuning, ...change}});
    };
    return (
        <div class="settings">
            <p class="soft">For packs with neural libraries. It counts from the game’s next start.</p>
            <Setting label="Look">
                <Select value={tuning.preset} options={looks} change={preset => save({preset})} />
            </Setting>
            {shares.map(([name, label]) => (
                <Setting key={name} label={label} hint={`${tuning[name]} %`}>
                    <Slider label={label} value={tuning[name]} least={name === 'modelScalePercent' ? 50 : 0}
                        change={value => save({[name]: value})} />
                </Setting>
            ))}
            <Setting label="Before the game enlarges its picture">
                <Switch isOn={tuning.preSrPass} change={preSrPass => save({preSrPass})} />
            </Setting>
            <Setting label="Less flicker">
                <Switch isOn={tuning.temporalStabilize} change={temporalStabilize => save({temporalStabilize})} />
            </Setting>
            <Setting label="Pictures in between">
                <Select value={tuning.frameGenMode} options={frames} change={frameGenMode => save({frameGenMode})} />
            </Setting>
            <Setting label="Key that switches it in the game">
                <Select value={tuning.toggleKey} options={keys} change={toggleKey => save({toggleKey})} />
            </Setting>
        </div>
    );
}

/// Libraries from elsewhere, at the player's own risk.
function Pack(props: Props) {
    const {gameId, report} = props, {experimentalPack: pack, experimentalActive: isIn} = report.value;
    const source = report.value.settings.experimentalPackSource;
    const choose = (pickFolder: boolean) => async () => {
        report.value = await invoke('exe_rtx_import_experimental_pack', {gameId, pickFolder}) ?? report.value;
    };
    return (
        <>
            <Row label="Experimental pack"
                hint={isIn ? `${source ? `“${source}”` : 'A pack'} is in the game. Taking it out brings every file back.`
                    : 'OptiScaler, RenoDX or neural libraries that you got elsewhere. Tolvu cannot tell whether they '
                        + 'are safe or fit the game.'}>
                <span class="buttons">
                    {isIn && <Button onClick={() => ask('Tuning', <Tuning {...props} />)}>Tuning…</Button>}
                    {isIn && (
                        <Button icon="back" act={doing(props, 'exe_rtx_remove_experimental_pack')}>Take it out</Button>
                    )}
                    {!isIn && <Button icon="folder" act={choose(false)}>Choose a file…</Button>}
                    {!isIn && <Button icon="folder" act={choose(true)}>Choose a folder…</Button>}
                </span>
            </Row>
            {!isIn && pack.installed && (
                <Row label={pack.sourceName} hint={pack.files.map(({fileName}) => fileName).join(', ')}>
                    <Button act={doing(props, 'exe_rtx_apply_experimental_pack')}>Put it in the game</Button>
                </Row>
            )}
        </>
    );
}

export function GamePicture({game}: {game: Game}) {
    const {id: gameId, entry} = game, section = useRef<HTMLElement>(null);
    const {answer, refusal} = useAnswer(() => invoke('exe_rtx_inspect', {gameId}), [gameId, entry]);
    const isWanted = path.value.endsWith('/launch/picture'), isThere = !!answer.value;
    useEffect(() => void (isWanted && isThere && section.current!.scrollIntoView()), [isWanted, isThere]);
    const props = {gameId, report: answer as Signal<PictureReport>};
    return (
        <section class="settings" ref={section}>
            <h2>Picture</h2>
            {refusal.value && <p class="reason" role="alert">{refusal}</p>}
            {answer.value && (
                <>
                    <DrawnAnew {...props} />
                    <Libraries game={game} {...props} />
                    {(answer.value.experimentalAllowed || answer.value.experimentalActive) && <Pack {...props} />}
                </>
            )}
        </section>
    );
}
