import type {Signal} from '@preact/signals';
import {useEffect, useRef} from 'preact/hooks';
import {useAnswer} from '../../core/answer';
import {invoke} from '../../core/api';
import type {PackTuning, PictureReport} from '../../core/records';
import {path} from '../../core/route';
import {webGaming} from '../../core/state';
import {count, joined} from '../../core/words';
import {WorkProgress} from '../../game-parts/game-work';
import {isInUse, lastWork, upgrade} from '../../library/game-work';
import type {Game} from '../../library/games';
import {savePicture, saveTuning, type PictureChange} from '../../library/pictures';
import {Button} from '../../parts/button';
import {Percentage, Row, Select, Setting, Switch} from '../../parts/controls';
import {ask, closeDialog} from '../../parts/dialog';
import {FileList} from '../../parts/file-list';

interface Props {
    gameId: string;
    report: Signal<PictureReport>;
    look: () => Promise<void>;
}

type Command = 'exe_rtx_restore_original_dlls' | 'exe_rtx_apply_experimental_pack' | 'exe_rtx_remove_experimental_pack';

/// Some files may have changed also where it is refused.
const doing = ({gameId, look}: Props, command: Command) => () => invoke(command, {gameId}).finally(look);

const qualities = [
    ['native-aa', 'Native'], ['ultra-quality', 'Ultra quality'], ['quality', 'Quality'], ['balanced', 'Balanced'],
    ['performance', 'Performance'],
] as const;

/// The picture that is drawn above the game's window from Play on.
function DrawnAnew({gameId, report}: Props) {
    const {autoAttachUpscaler: isOn, qualityPreset, sharpness} = report.value.settings;
    const save = (change: PictureChange) => savePicture(gameId, report, change);
    return (
        <>
            <Setting label="Sharper picture"
                hint="From Play on, the game’s window is drawn anew: sharper and with better light. No file changes.">
                <Switch isOn={isOn} change={enabled => save({enabled})} />
            </Setting>
            {isOn && (
                <>
                    <Percentage label="Sharpness" value={sharpness ?? webGaming.value!.profile.sharpness}
                        hint={sharpness === null ? 'As for all games' : undefined}
                        change={sharpness => save({sharpness})} />
                    <Setting label="Preset" hint="Stands in the overlay. The picture stays as large as the window.">
                        <Select value={qualityPreset ?? ''} change={preset => preset && save({qualityPreset: preset})}
                            options={qualityPreset ? qualities : [['', 'As for all games'], ...qualities]} />
                    </Setting>
                </>
            )}
        </>
    );
}

/// Newer libraries in the place of the game's own, unless something speaks against it. They may have to be fetched
/// first.
function Upgrade({against, ...props}: Props & {against: string}) {
    const {gameId, report} = props, work = lastWork(gameId, 'libraries'), isGoing = work?.state === 'running';
    const {upgradableCount, backupPresent} = report.value;
    const version = backupPresent && report.value.settings.dlssUpgradedVersion;            // put into this folder
    const news = 'NVIDIA’s RTX cards draw a better picture with them. The game’s own ones are kept.';
    return (
        <>
            <Row label="Newer libraries"
                hint={joined(' ', !!version && `The game has ${version}.`,
                    against || (upgradableCount > 0 ? news : !version && 'The game has the newest ones.'))}>
                <span class="buttons">
                    {backupPresent && (
                        <Button icon="back" act={doing(props, 'exe_rtx_restore_original_dlls')}
                            disabled={isInUse(gameId)}>
                            Put the game’s own back
                        </Button>
                    )}
                    {!against && upgradableCount > 0 && (
                        <Button icon="downloads" act={upgrade(gameId)} disabled={isInUse(gameId)}>
                            Put them in
                        </Button>
                    )}
                </span>
            </Row>
            {isGoing && <WorkProgress work={work} />}
        </>
    );
}

/// Why the game's own libraries cannot give way to newer ones.
function reasonAgainst(report: PictureReport, isManaged: boolean): string {
    const {dllUpgradeAllowed, antiCheatDetected, streamlineSdkReady, streamlineSdkReviewed} = report;
    if (dllUpgradeAllowed)
        return streamlineSdkReady || streamlineSdkReviewed ? ''
            : 'Nobody has reviewed any for Tolvu yet, so none can be put in.';
    if (antiCheatDetected.length)
        return `${antiCheatDetected.join(', ')} guards this game. Other files in it could cost you your account, so Tolvu `
            + 'changes none.';
    return isManaged ? 'Tolvu installed this game and keeps its files as they were published.'
        : 'They are for 32-bit programs. There are no newer ones.';
}

/// What the game brings to draw its picture, and what can be done about it.
function Libraries({game, ...props}: Props & {game: Game}) {
    const {dlssTargets, otherUpscalers, backupPresent} = props.report.value;
    const names = dlssTargets.map(({relativePath, featureLabel}) => `${relativePath}: ${featureLabel}`);
    const against = names.length > 0 ? reasonAgainst(props.report.value, game.entry!.managed) : '';
    return (
        <>
            {names.length + otherUpscalers.length > 0 && (
                <Row label="The game has"
                    hint={joined(', ', names.length > 0 && 'NVIDIA DLSS', ...otherUpscalers)} />
            )}
            {names.length > 0 && <FileList title={count(names.length, 'library', 'libraries')} files={names} />}
            {(names.length > 0 || backupPresent) && <Upgrade {...props} against={against} />}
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
    const save = (change: Partial<PackTuning>) => saveTuning(gameId, report, change);
    return (
        <div class="settings">
            <p class="soft">For packs with neural libraries. It counts from the game’s next start.</p>
            <Setting label="Look">
                <Select value={tuning.preset} options={looks} change={preset => save({preset})} />
            </Setting>
            {shares.map(([name, label]) => (
                <Percentage key={name} label={label} value={tuning[name]} least={name === 'modelScalePercent' ? 50 : 0}
                    change={value => save({[name]: value})} />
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
                hint={isIn ? `${source ? `“${source}”` : 'A pack'} is in the game. Removing it brings every file back.`
                    : 'OptiScaler, RenoDX or neural libraries that you got elsewhere. Tolvu cannot tell whether they '
                        + 'are safe or fit the game.'}>
                <span class="buttons">
                    {isIn && <Button onClick={() => ask('Tuning', <Tuning {...props} />)}>Tuning…</Button>}
                    {isIn && (
                        <Button icon="back" act={doing(props, 'exe_rtx_remove_experimental_pack')}
                            disabled={isInUse(gameId)}>
                            Remove experimental pack
                        </Button>
                    )}
                    {!isIn && <Button icon="folder" act={choose(false)}>Choose a file…</Button>}
                    {!isIn && <Button icon="folder" act={choose(true)}>Choose a folder…</Button>}
                </span>
            </Row>
            {!isIn && pack.installed && (
                <Row label={pack.sourceName} hint={pack.files.map(({fileName}) => fileName).join(', ')}>
                    <Button act={doing(props, 'exe_rtx_apply_experimental_pack')} disabled={isInUse(gameId)}>
                        Put it in the game
                    </Button>
                </Row>
            )}
        </>
    );
}

/// For somebody who is about to remove a game: while it is out of the library, no button brings its files back.
export function OwnFilesFirst({gameId}: {gameId: string}) {
    const {answer} = useAnswer(() => invoke('exe_rtx_inspect', {gameId}), [gameId]);
    if (!answer.value?.backupPresent && !answer.value?.experimentalActive) return null;
    return (
        <>
            {' Libraries that Tolvu put into the game stay there. '}
            <a class="news" href={`#/game/${gameId}/launch/picture`} onClick={closeDialog}>
                Bring its own back first
            </a>
        </>
    );
}

export function GamePicture({game}: {game: Game}) {
    const {id: gameId, entry} = game, section = useRef<HTMLElement>(null);
    const {answer, refusal, look} =
        useAnswer(() => invoke('exe_rtx_inspect', {gameId}), [entry, lastWork(gameId, 'libraries')?.state]);
    const isWanted = path.value.endsWith('/launch/picture'), isThere = !!answer.value;
    useEffect(() => void (isWanted && isThere && section.current!.scrollIntoView()), [isWanted, isThere]);
    const props = {gameId, report: answer as Signal<PictureReport>, look};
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
