import { Unplug } from 'lucide-react';
import { Notice } from '../../../../ui/kit/index.ts';
import { Applications, FrontWindow } from './Applications.tsx';
import { CodingAgents } from './CodingAgents.tsx';
import { Computer, Person } from './Computer.tsx';
import { GitPushes } from './GitPushes.tsx';
import { LiveWindows } from './LiveWindows.tsx';
import { HandedOut, MenuBar, Notices, Questions } from './Surroundings.tsx';
import { useControlState } from './useControl.ts';
import { Writing } from './Writing.tsx';

const systems = { darwin: 'macOS', win32: 'Windows', linux: 'Linux' };

export function ControlPage() {
  const { state, isGone } = useControlState();
  if (isGone || !state) {
    return (
      <div className="grid min-h-full place-items-center">
        {isGone && (
          <Notice icon={<Unplug />} title="Workmosaic has ended">
            Start it again, and this page comes back by itself.
          </Notice>
        )}
      </div>
    );
  }
  const front = state.applications.find(({ name }) => name === state.front);
  return (
    <main className="mx-auto flex max-w-360 flex-col gap-4 px-6 py-4">
      <header className="flex flex-wrap items-baseline gap-x-3">
        <h1 className="font-semibold text-20">The computer around Workmosaic</h1>
        <p className="text-soft">
          A played {systems[state.os]}. What you do here, Workmosaic senses as it would on a real one.
        </p>
      </header>
      <Applications applications={state.applications} front={state.front} />
      <Notices notices={state.notices} />
      <Questions questions={state.questions} />
      {state.headless && <LiveWindows windows={state.windows} />}
      <div className="grid items-start gap-4 lg:grid-cols-[minmax(0,1fr)_340px]">
        <div className="flex min-w-0 flex-col gap-4">
          {front && <FrontWindow key={front.name} application={front} />}
          {front && <Writing application={front} />}
          <CodingAgents />
          <GitPushes />
        </div>
        <div className="flex flex-col gap-4">
          <Person atKeyboard={state.atKeyboard} />
          <Computer state={state} />
          <MenuBar tray={state.tray} />
          <HandedOut outside={state.outside} />
        </div>
      </div>
    </main>
  );
}
