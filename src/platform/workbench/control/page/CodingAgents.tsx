import { useState } from 'react';
import { Button, TextField } from '../../../../ui/kit/index.ts';
import type { PlayedAgent } from '../../playedAgents.ts';
import { Section } from './Section.tsx';
import { act } from './useControl.ts';

/** With an application that each runs in. */
const AGENTS: Record<PlayedAgent, { name: string; host: string }> = {
  'claude-code': { name: 'Claude Code', host: 'Warp' },
  codex: { name: 'Codex', host: 'Warp' },
  cursor: { name: 'Cursor', host: 'Cursor' },
  'cursor-agent': { name: 'cursor-agent', host: 'Warp' },
  'antigravity-ide': { name: 'Antigravity', host: 'Antigravity IDE' },
  'copilot-cli': { name: 'Copilot', host: 'Code' },
};

export function CodingAgents() {
  const [agent, setAgent] = useState<PlayedAgent>('claude-code');
  const [conversation, setConversation] = useState('first');
  const [text, setText] = useState('');
  const send = () => {
    act({ do: 'front', application: { name: AGENTS[agent].host } });
    act({ do: 'prompt', prompt: { agent, conversation, text } });
    setText('');
  };
  return (
    <Section title="Coding agents" note={`Sending brings ${AGENTS[agent].host} to the front`}>
      <div className="flex flex-wrap gap-2">
        {(Object.keys(AGENTS) as PlayedAgent[]).map((each) => (
          <Button
            key={each}
            size="small"
            aria-pressed={each === agent}
            look={each === agent ? undefined : 'quiet'}
            onClick={() => setAgent(each)}
          >
            {AGENTS[each].name}
          </Button>
        ))}
      </div>
      <form
        className="grid items-end gap-2 sm:grid-cols-[10rem_minmax(0,1fr)_auto]"
        onSubmit={(event) => {
          event.preventDefault();
          send();
        }}
      >
        <TextField
          label="Conversation"
          value={conversation}
          onChange={(event) => setConversation(event.target.value)}
        />
        <TextField
          label="Prompt"
          placeholder="Add a retry to the upload"
          value={text}
          onChange={(event) => setText(event.target.value)}
        />
        <Button type="submit" className="h-9" disabled={text.trim() === ''}>
          Send
        </Button>
      </form>
    </Section>
  );
}
