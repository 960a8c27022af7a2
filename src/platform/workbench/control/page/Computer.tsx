import { Button, Segments, Switch, TextField } from '../../../../ui/kit/index.ts';
import type { ControlState } from '../controlState.ts';
import { Section } from './Section.tsx';
import { act } from './useControl.ts';

const LUNCH_SEC = 45 * 60;

/** Whether the person is there. */
export function Person({ atKeyboard }: { atKeyboard: boolean }) {
  return (
    <Section title="The person">
      <div className="flex flex-wrap items-center gap-2">
        <Segments
          label="Where the person is"
          value={atKeyboard ? 'typing' : 'away'}
          options={[
            { value: 'typing', label: 'At the keyboard' },
            { value: 'away', label: 'Away' },
          ]}
          onChange={(place) => act(place === 'typing' ? { do: 'type' } : { do: 'leave' })}
        />
        <Button
          size="small"
          className="h-8"
          onClick={() => act({ do: 'leave', forSec: LUNCH_SEC })}
          title="As if the last key press was 45 minutes ago"
        >
          Left 45 min ago
        </Button>
      </div>
    </Section>
  );
}

/** The computer's own events. */
export function Computer({ state }: { state: ControlState }) {
  return (
    <Section title="The computer">
      <div className="-my-1 flex flex-col">
        <Row label="Screen locked" checked={state.locked} onChange={(on) => act({ do: 'lock', on })} />
        <Row label="Asleep" checked={state.asleep} onChange={(on) => act({ do: 'sleep', on })} />
        <Row label="Network" checked={state.online} onChange={(on) => act({ do: 'network', on })} />
        {state.os === 'darwin' && (
          <>
            <Row
              label="Accessibility allowed"
              checked={state.granted.accessibility}
              onChange={(on) => act({ do: 'grant', permission: 'accessibility', on })}
            />
            <Row
              label="Screen recording allowed"
              checked={state.granted.screenRecording}
              onChange={(on) => act({ do: 'grant', permission: 'screenRecording', on })}
            />
          </>
        )}
        <TimeZone zone={state.timeZone} />
      </div>
      <OpenAddress />
      <Button onClick={() => act({ do: 'shutDown' })}>Shut down</Button>
    </Section>
  );
}

function Row(props: { label: string; checked: boolean; onChange: (on: boolean) => void }) {
  return (
    <div className="flex h-8 items-center justify-between">
      <span aria-hidden>{props.label}</span>
      <Switch {...props} />
    </div>
  );
}

const zones = Intl.supportedValuesOf('timeZone');

function TimeZone({ zone }: { zone: string }) {
  return (
    <label className="flex h-9 items-center justify-between gap-3">
      Time zone
      <select
        value={zone}
        onChange={(event) => act({ do: 'timeZone', zone: event.target.value })}
        className="h-8 w-48 rounded-control border border-line bg-ground px-2 text-text"
      >
        {[...new Set([zone, 'UTC', ...zones])].map((name) => (
          <option key={name}>{name}</option>
        ))}
      </select>
    </label>
  );
}

/** A link of the program's own scheme, as a browser or a mail program opens it. */
function OpenAddress() {
  return (
    <form
      className="flex items-end gap-2"
      onSubmit={(event) => {
        event.preventDefault();
        const url = String(new FormData(event.currentTarget).get('url'));
        if (URL.canParse(url)) act({ do: 'openAddress', url });
      }}
    >
      <div className="min-w-0 grow">
        <TextField label="Open a link to the program" name="url" placeholder="workmosaic://…" />
      </div>
      <Button type="submit" className="h-9">
        Open
      </Button>
    </form>
  );
}
