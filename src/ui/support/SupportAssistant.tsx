import { MessageCircle } from 'lucide-react';
import { useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { useCountedAsDialog } from '../kit/index.ts';
import { useAuthState } from '../state/index.ts';
import { useOnDemand } from '../useOnDemand.ts';

/** Shows a page of the main window, and a tab of it where it has tabs. */
export type Navigate = (path: string, state?: { tab: string }) => void;

const NAME = 'Open the assistant';
const loadPanel = () => import('./ChatPanel.tsx');

/** The help chat's button over every page. The conversation lasts as long as the page and the account. */
export function SupportAssistant({ onNavigate }: { onNavigate: Navigate }) {
  const [isOpen, setOpen] = useState(false);
  const loaded = useOnDemand(loadPanel, isOpen);
  const userId = useAuthState().user?.id;
  const button = useRef<HTMLButtonElement>(null);
  useCountedAsDialog(isOpen);
  const close = () => {
    flushSync(() => setOpen(false));
    button.current?.focus();
  };
  return (
    <aside aria-label="Assistant" className="no-drag fixed right-1.25 bottom-3 z-30">
      <button
        ref={button}
        type="button"
        data-tour="chatbot"
        aria-label={NAME}
        title={NAME}
        hidden={isOpen && loaded !== undefined}
        onClick={() => setOpen(true)}
        className="grid size-8 place-items-center rounded-full border border-line bg-float text-soft shadow-float transition-colors duration-150 hover:text-accent"
      >
        <MessageCircle aria-hidden className="size-4" />
      </button>

      {loaded && <loaded.ChatPanel key={userId} isOpen={isOpen} onClose={close} onNavigate={onNavigate} />}
    </aside>
  );
}
