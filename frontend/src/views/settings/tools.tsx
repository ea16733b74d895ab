import {clock} from '../../core/words';
import {gameOf} from '../../library/games';
import {disconnect, disconnectAll, hasOthers, tools} from '../../library/tools';
import {Button} from '../../parts/button';
import {Row} from '../../parts/controls';
import {connectTool} from '../connect-tool';

export function ToolSettings() {
    return (
        <section class="settings">
            <h2>Local tools</h2>
            <Row label="Other programs on this PC"
                hint="They can read which games you have. A game is connected from its own menu.">
                <Button act={() => connectTool()}>Connect a tool</Button>
            </Row>
            {tools.value.map(tool => (
                <Row key={tool.id} label={tool.gameId ? gameOf(tool.gameId).title : 'A tool'}
                    hint={`Port ${tool.port}, since ${clock(tool.connectedAt)}`}>
                    <Button act={() => disconnect(tool)}>Disconnect</Button>
                </Row>
            ))}
            {hasOthers.value && (
                <Row label="Connected earlier" hint="This page was loaded anew since, and cannot tell them apart.">
                    <Button act={disconnectAll}>Disconnect all</Button>
                </Row>
            )}
        </section>
    );
}
