import { hostTimezone } from '@workmosaic/shared';
import { ArrowUpRight, Check, ChevronDown, MessagesSquare, Phone, Send } from 'lucide-react';
import { type FormEvent, useState } from 'react';
import { toast } from 'sonner';
import type { PageCounts } from '../../bridge/channels/diagnostics.ts';
import { desktopApi } from '../desktopApi.ts';
import { Button, Dialog, Menu, TextArea, TextField } from '../kit/index.ts';
import { COMMUNITY_LINK, HELP_BOOKING_LINK } from '../product/index.ts';
import { useApp, useAuthState } from '../state/index.ts';
import { rowsByDay } from '../timeline/index.ts';
import { useHelpForm } from './useHelpForm.ts';

export const HELP_TOPICS = ['Bug report', 'Feature request', 'Account question', 'Other'] as const;

export const BUG_REPORT_MAX_CHARS = 5000;
const MESSAGE_MAX_CHARS = 10_000;

export const DIAGNOSTICS_DISCLOSURE =
  'App version and OS. Error logs from the last 48 hours. Task labels, window titles, and short AI-written summaries of your activity, as shown in your timeline. Site and app names. Counts of stored activity. Never: page contents, captured text, full web addresses, or anything you typed.';

interface HelpModalProps {
  isOpen: boolean;
  onClose: () => void;
  initialTopic?: string;
}

/** The newest days of the timeline as this page has them, for a comparison with what is stored. */
function usePageCounts(): () => PageCounts {
  const { settings, taskEvents } = useApp();
  return () => ({
    renderer_rows_by_day: rowsByDay(taskEvents.tasks, settings.settings.timezone || hostTimezone()),
    renderer_primed: taskEvents.primed,
  });
}

export function HelpModal({ isOpen, onClose, initialTopic }: HelpModalProps) {
  const auth = useAuthState();
  const pageCounts = usePageCounts();
  const { form, write, send } = useHelpForm(isOpen, initialTopic);
  const { topic } = form;

  const isBugReport = topic === 'Bug report';
  const attach = isBugReport && form.includeDiagnostics;
  const account = auth.user?.email ?? '';
  const contact = form.contact.trim();
  const replyTo = account || (/^\S+@\S+$/.test(contact) ? contact : '');
  const subject = form.subject.trim();
  const message = form.message.trim();
  const report = subject ? `${subject}\n\n${message}` : message;
  const sending = form.send.state === 'sending';
  const canSend =
    !sending &&
    message !== '' &&
    (attach ? report.length <= BUG_REPORT_MAX_CHARS : auth.isAuthenticated && subject !== '');

  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (!canSend) return;
    send(
      attach
        ? { diagnostics: { tester_text: report, contact: replyTo, ...pageCounts() } }
        : { message: { topic, subject, message } },
    );
  };

  return (
    <Dialog open={isOpen} onClose={onClose} title="Need a hand?" closeLabel="Close help" label="Help">
      <form onSubmit={submit} noValidate className="flex flex-col gap-4">
        <h3 className="font-medium">Send us a message</h3>
        <div className="flex flex-col gap-1">
          <span className="font-medium text-12 text-soft">Topic</span>
          <Menu
            align="start"
            trigger={
              <Button className="h-9 justify-between!" aria-label={`Topic: ${topic}`}>
                {topic} <ChevronDown />
              </Button>
            }
            entries={HELP_TOPICS.map((name) => ({
              label: name,
              checked: name === topic,
              onSelect: () => write({ topic: name }),
            }))}
          />
        </div>
        <TextField
          label="Subject"
          placeholder="Brief summary…"
          maxLength={200}
          value={form.subject}
          onChange={(event) => write({ subject: event.target.value })}
        />
        <TextArea
          label="Message"
          placeholder="Tell us what's going on…"
          maxLength={attach ? BUG_REPORT_MAX_CHARS : MESSAGE_MAX_CHARS}
          value={form.message}
          onChange={(event) => write({ message: event.target.value })}
        />
        {isBugReport && (
          <div className="flex flex-col gap-2">
            <Diagnostics
              isIncluded={form.includeDiagnostics}
              onInclude={(includeDiagnostics) => write({ includeDiagnostics })}
              pageCounts={pageCounts}
            />
            {attach && !account && (
              <TextField
                type="email"
                label="Contact email (optional)"
                placeholder="you@example.com"
                maxLength={320}
                value={form.contact}
                onChange={(event) => write({ contact: event.target.value })}
              />
            )}
          </div>
        )}
        <div className="flex items-center gap-3">
          <p className="min-w-0 flex-1 truncate text-12 text-soft">
            {replyTo && (attach || account) ? (
              <>
                Replying to <b className="font-semibold text-text">{replyTo}</b>
              </>
            ) : attach ? (
              'Add an email so we can reply.'
            ) : (
              'Sign in to send a message.'
            )}
          </p>
          <Button
            type="submit"
            look="primary"
            disabled={!canSend}
            busy={sending}
            icon={form.send.state === 'success' ? <Check /> : <Send />}
          >
            {sending ? 'Sending' : form.send.state === 'success' ? 'Sent' : 'Send'}
          </Button>
        </div>
        <p role="status" className="empty:hidden">
          {form.send.state === 'error' && <span className="text-bad">{form.send.message}</span>}
          {form.send.state === 'success' &&
            (form.send.reference ? (
              <>
                Sent. Reference: <b className="selectable font-semibold">{form.send.reference}</b>
              </>
            ) : (
              "Thanks — we'll be in touch shortly."
            ))}
        </p>
      </form>
      <div className="mt-5 grid grid-cols-2 gap-3 border-line border-t pt-5">
        <LinkCard
          icon={<Phone />}
          title="Book a 30-min call"
          text="Talk to a founder directly."
          url={HELP_BOOKING_LINK}
        />
        <LinkCard
          icon={<MessagesSquare />}
          title="Join our Discord server"
          text="Chat with the community."
          url={COMMUNITY_LINK}
        />
      </div>
      <p className="mt-4 text-center text-12 text-faint">Usually replies within a few hours.</p>
    </Dialog>
  );
}

interface DiagnosticsProps {
  isIncluded: boolean;
  onInclude: (isIncluded: boolean) => void;
  pageCounts: () => PageCounts;
}

/** The diagnostic data of a bug report or an exported file. */
function Diagnostics({ isIncluded, onInclude, pageCounts }: DiagnosticsProps) {
  const [showsDisclosure, setShowsDisclosure] = useState(false);
  const [exporting, setExporting] = useState<'idle' | 'exporting' | 'done'>('idle');

  const exportDiagnostics = async () => {
    if (exporting === 'exporting') return;
    setExporting('exporting');
    const answer = await desktopApi()
      ?.diagnostics.exportReport(pageCounts())
      .catch(() => undefined);
    setExporting(answer?.success ? 'done' : 'idle');
    if (!answer?.success && !(answer && 'canceled' in answer)) {
      toast.error('The diagnostics could not be saved. Try another folder.');
    }
  };

  return (
    <>
      <div className="flex flex-wrap items-center gap-x-3 gap-y-1">
        <label className="flex h-7 items-center gap-2">
          <input
            type="checkbox"
            className="size-4 accent-(--accent-fill)"
            checked={isIncluded}
            onChange={(event) => onInclude(event.target.checked)}
          />
          Include diagnostic data
        </label>
        <Button
          size="small"
          look="quiet"
          aria-expanded={showsDisclosure}
          onClick={() => setShowsDisclosure(!showsDisclosure)}
        >
          What's included
        </Button>
        <Button
          size="small"
          look="quiet"
          className="ml-auto"
          disabled={exporting === 'exporting'}
          onClick={exportDiagnostics}
        >
          {
            {
              idle: 'Export diagnostics instead',
              exporting: 'Exporting diagnostics…',
              done: 'Diagnostics exported',
            }[exporting]
          }
        </Button>
      </div>
      {showsDisclosure && <p className="text-12 text-soft">{DIAGNOSTICS_DISCLOSURE}</p>}
    </>
  );
}

function LinkCard(props: { icon: React.ReactNode; title: string; text: string; url: string }) {
  return (
    <button
      type="button"
      onClick={() => void desktopApi()?.openExternal(props.url)}
      className="flex items-start gap-2.5 rounded-card border border-line p-3 text-left transition-colors duration-150 hover:bg-hover [&_svg]:mt-0.5 [&_svg]:size-4 [&_svg]:shrink-0"
    >
      <span className="text-accent">{props.icon}</span>
      <span className="min-w-0 flex-1">
        <span className="block font-medium">{props.title}</span>
        <span className="block text-12 text-soft">{props.text}</span>
      </span>
      <ArrowUpRight className="text-faint" />
    </button>
  );
}
