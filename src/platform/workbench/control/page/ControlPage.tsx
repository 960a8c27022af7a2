import { Unplug } from 'lucide-react';
import { Notice } from '../../../../ui/kit/index.ts';
import { Applications } from './Applications.tsx';
import { CodingAgents } from './CodingAgents.tsx';
import { Computer, Person } from './Computer.tsx';
import { LiveWindows } from './LiveWindows.tsx';
import { HandedOut, MenuBar, Notices, Questions } from './Surroundings.tsx';
import { useControlState } from './useControl.ts';

const systems = { darwin: 'macOS', win32: 'Windows', linux: 'Linux' };

export function ControlPage() {
  const { state, isGone } = useControlState();
  if (isGone || !state) {
    return (
      <div className="grid min-h-full place-items-center">
        {isGone && (
          <Notice icon={<Unplug />} title="Workmosaic has ended">
            Start it again with npm start; this page comes back by itself.
          </Notice>
        )}
      </div>
    );
  }
  return (
    <div className="mx-auto flex max-w-360 flex-col gap-4 p-6">
      <header>
        <h1 className="font-semibold text-20">The computer around Workmosaic</h1>
        <p className="text-soft">
          A played {systems[state.os]}. What you do here, Workmosaic senses as it would on a real one.
        </p>
      </header>
      <div className="grid items-start gap-4 lg:grid-cols-[minmax(0,1fr)_340px]">
        <main className="flex min-w-0 flex-col gap-4">
          {state.headless && <LiveWindows windows={state.windows} />}
          <Applications applications={state.applications} front={state.front} />
          <CodingAgents />
        </main>
        <div className="flex flex-col gap-4">
          <Questions questions={state.questions} />
          <Person atKeyboard={state.atKeyboard} />
          <Computer state={state} />
          <MenuBar tray={state.tray} />
          <Notices notices={state.notices} />
          <HandedOut outside={state.outside} />
        </div>
      </div>
    </div>
  );
}
