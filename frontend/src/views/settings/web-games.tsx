import type {ComponentChildren} from 'preact';
import {invoke} from '../../core/api';
import type {GpuProfile} from '../../core/records';
import {changeRecord, webGaming} from '../../core/state';
import {clearGamingBrowser} from '../../library/play';
import {Button} from '../../parts/button';
import {Row, Select, Setting, Switch} from '../../parts/controls';

const save = (change: Partial<GpuProfile>) =>
    changeRecord(() => invoke('web_gaming_save_profile', {profile: {...webGaming.value!.profile, ...change}}));

type Flag = 'highPerformanceGpu' | 'webgpuEnabled' | 'unlockFrameRate' | 'backgroundThrottle' | 'autoAttachUpscaler';

function Flip({name, label, hint}: {name: Flag; label: string; hint: ComponentChildren}) {
    return (
        <Setting label={label} hint={hint}>
            <Switch isOn={webGaming.value!.profile[name]} change={isOn => save({[name]: isOn})} />
        </Setting>
    );
}

/// How many of a page's points each choice draws, in each direction.
const scales: [GpuProfile['qualityPreset'], string][] = [
    ['native-aa', 'All of it'], ['ultra-quality', '77 %'], ['quality', '67 %'], ['balanced', '58 %'],
    ['performance', '50 %'],
];

export function WebGameSettings() {
    const {autoAttachUpscaler, qualityPreset} = webGaming.value!.profile;
    return (
        <section class="settings">
            <h2>Web games</h2>
            <Flip name="highPerformanceGpu" label="Draw on the fast graphics card"
                hint="Of two in a PC. Needs more power." />
            <Flip name="webgpuEnabled" label="WebGPU" hint="Newer 3D games draw with it." />
            <Flip name="unlockFrameRate" label="No limit on pictures a second"
                hint="Smoother on quick screens, and warmer." />
            <Flip name="backgroundThrottle" label="Rest in the background"
                hint="A game whose window is hidden hardly works on." />
            <Flip name="autoAttachUpscaler" label="Draw smaller, then sharpen"
                hint="Quicker on slow graphics cards. Tolvu draws the game’s window anew, as sharp as it can." />
            {autoAttachUpscaler && (
                <Setting label="Size" hint="Of the window’s width and height">
                    <Select value={qualityPreset} change={preset => save({qualityPreset: preset})} options={scales} />
                </Setting>
            )}
            <Row label="Video super resolution" hint="Sharper streams. The browser has it on Windows only." />
            <Row label="Gaming browser" hint="Your visits, and what the sites keep">
                <Button onClick={clearGamingBrowser}>Clear…</Button>
            </Row>
        </section>
    );
}
