import { ArrowRight, ArrowUp, X } from 'lucide-react';
import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { Button, IconButton, Spinner, TextArea } from '../kit/index.ts';
import { OPEN_SETTINGS_EVENT } from '../navigation/index.ts';
import { LOGO_URL } from '../product/index.ts';
import { isNavTarget, navTargetLabel, SETTINGS_PATH, SETTINGS_TAB_IDS } from '../settings/index.ts';
import { askSupport, type Message, type Suggestion } from './askSupport.ts';
import { renderInlineMarkdown } from './inlineMarkdown.tsx';
import type { Navigate } from './SupportAssistant.tsx';

const FOCUS_DELAY_MS = 100;
const bubble =
  'selectable wrap-anywhere max-w-[85%] animate-appear whitespace-pre-wrap rounded-card px-3 py-2';

function Bubble({ message, onGo }: { message: Message; onGo: (suggestion: Suggestion) => void }) {
  const { role, content, navigate } = message;
  if (role === 'user') return <p className={`${bubble} self-end bg-accent/15`}>{content}</p>;
  return (
    <>
      <p className={`${bubble} bg-hover`}>{renderInlineMarkdown(content)}</p>
      {navigate && isNavTarget(navigate.path) && (
        <Button size="small" className="max-w-full" onClick={() => onGo(navigate)}>
          <span className="truncate">
            Go to {navTargetLabel(navigate.path)}
            {navigate.tab && ` > ${navigate.tab}`}
          </span>
          <ArrowRight aria-hidden />
        </Button>
      )}
    </>
  );
}

function Conversation(props: {
  messages: readonly Message[];
  isWaiting: boolean;
  onGo: (to: Suggestion) => void;
}) {
  const { messages, isWaiting, onGo } = props;
  const list = useRef<HTMLDivElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: whatever is added is scrolled to
  useEffect(() => {
    list.current?.scrollTo({ top: list.current.scrollHeight });
  }, [messages, isWaiting]);
  return (
    <div
      ref={list}
      role="log"
      aria-label="Conversation"
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard has to reach what scrolls
      tabIndex={0}
      className="flex min-h-0 flex-1 flex-col items-start gap-2 overflow-y-auto py-4 pr-1.5 pl-4 -outline-offset-2 [scrollbar-gutter:stable] motion-safe:scroll-smooth"
    >
      {messages.length === 0 && (
        <div className="m-auto px-6 text-center">
          <p className="font-medium text-15">Ask me anything about Workmosaic!</p>
          <p className="mt-2 text-12 text-soft">
            e.g. "How do I set up a schedule?" or "I want to block social media"
          </p>
        </div>
      )}
      {messages.map((message, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: messages are only ever added at the end
        <Bubble key={index} message={message} onGo={onGo} />
      ))}
      {isWaiting && (
        <p className={`${bubble} flex items-center gap-2 bg-hover text-soft`}>
          <Spinner /> Thinking...
        </p>
      )}
    </div>
  );
}

export function ChatPanel({
  isOpen,
  onClose,
  onNavigate,
}: {
  isOpen: boolean;
  onClose: () => void;
  onNavigate: Navigate;
}) {
  const [messages, setMessages] = useState<readonly Message[]>([]);
  const [text, setText] = useState('');
  const [isWaiting, setWaiting] = useState(false);
  const panel = useRef<HTMLElement>(null);
  const field = useRef<HTMLTextAreaElement>(null);
  const question = text.trim();

  useEffect(() => {
    if (!isOpen) return;
    const timer = setTimeout(() => field.current?.focus(), FOCUS_DELAY_MS);
    return () => clearTimeout(timer);
  }, [isOpen]);

  // The panel keeps the focus while its field is disabled, and hands it back unless the person has gone elsewhere.
  useEffect(() => {
    if (!isWaiting && document.activeElement === panel.current) field.current?.focus();
  }, [isWaiting]);

  if (!isOpen) return null;

  const send = async () => {
    if (!question || isWaiting) return;
    panel.current?.focus();
    setMessages([...messages, { role: 'user', content: question }]);
    setText('');
    setWaiting(true);
    const answer = await askSupport(question, messages);
    setMessages((shown) => [...shown, answer]);
    setWaiting(false);
  };
  const sendOnEnter = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return;
    event.preventDefault();
    void send();
  };
  const go = ({ path, tab }: Suggestion) => {
    onClose();
    if (path !== SETTINGS_PATH) return onNavigate(path, tab ? { tab } : undefined);
    const detail = { tab: SETTINGS_TAB_IDS.find((id) => id === tab) };
    window.dispatchEvent(new CustomEvent(OPEN_SETTINGS_EVENT, { detail }));
  };

  return (
    <section
      ref={panel}
      aria-label="Workmosaic Assistant"
      tabIndex={-1}
      onKeyDown={(event) => event.key === 'Escape' && onClose()}
      className="flex h-[min(520px,100vh-80px)] w-95 animate-appear flex-col rounded-dialog border border-line bg-float shadow-float outline-none"
    >
      <div className="flex items-center gap-2 border-line border-b py-2 pr-2 pl-4">
        <img src={LOGO_URL} alt="" className="size-5" />
        <h2 className="flex-1 font-semibold">Workmosaic Assistant</h2>
        <IconButton label="Close the assistant" icon={<X />} onClick={onClose} />
      </div>
      <Conversation messages={messages} isWaiting={isWaiting} onGo={go} />
      <div className="grid grid-cols-[1fr_auto] items-end gap-2 border-line border-t p-3">
        <TextArea
          ref={field}
          label="Question"
          hideLabel
          rows={1}
          placeholder="Ask a question..."
          disabled={isWaiting}
          value={text}
          onChange={(event) => setText(event.target.value)}
          onKeyDown={sendOnEnter}
          className="field-sizing-content wrap-anywhere max-h-24 min-h-0! py-1.25!"
        />
        <IconButton
          look="primary"
          label="Send question"
          icon={<ArrowUp />}
          disabled={!question || isWaiting}
          onClick={send}
        />
      </div>
    </section>
  );
}
