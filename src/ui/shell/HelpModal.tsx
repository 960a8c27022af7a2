import { ArrowUpRight, Check, ChevronDown, MessagesSquare, Phone, Send } from 'lucide-react';
import { type FormEvent, useEffect, useState } from 'react';
import { toast } from 'sonner';
import { desktopApi } from '../desktopApi.ts';
import { Button, Dialog, Menu, TextArea, TextField } from '../kit/index.ts';
import { ownMessageOf } from '../pageErrors.ts';
import { COMMUNITY_LINK, HELP_BOOKING_LINK } from '../product/index.ts';
import { useApp } from '../state/index.ts';
import { rowsByDay } from '../timeline/index.ts';

export const HELP_TOPICS = ['Bug report', 'Feature request', 'Account question', 'Other'] as const;

export const BUG_REPORT_MAX_CHARS = 5000;
const MESSAGE_MAX_CHARS = 10_000;
const FORGET_AFTER_MS = 200;
/** An error that is a code and no sentence, as the background process answers for a service that it doesn't have. */
const CODE_PATTERN = /^[a-z0-9_]+$/;

export const DIAGNOSTICS_DISCLOSURE =
  'App version and OS. Error logs from the last 48 hours. Task labels, window titles, and short AI-written summaries of your activity, as shown in your timeline. Site and app names. Counts of stored activity. Never: page contents, captured text, full web addresses, or anything you typed.';

const EMPTY = {
  subject: '',
  message: '',
  contact: '',
  includeDiagnostics: true,
  showDisclosure: false,
  send: { state: 'idle' } as SendState,
  exporting: 'idle' as 'idle' | 'exporting' | 'done',
};

type SendState =
  | { state: 'idle' | 'sending' }
  | { state: 'success'; reference?: string }
  | { state: 'error'; message: string };

interface HelpModalProps {
  isOpen: boolean;
  onClose: () => void;
  initialTopic?: string;
}

export function HelpModal({ isOpen, onClose, initialTopic }: HelpModalProps) {
  const { auth, settings, taskEvents } = useApp();
  const [topic, setTopic] = useState<string>('Bug report');
  const [form, setForm] = useState(EMPTY);
  const change = (part: Partial<typeof EMPTY>) => setForm((current) => ({ ...current, ...part }));

  useEffect(() => {
    if (isOpen) {
      setTopic(initialTopic ?? 'Bug report');
      return;
    }
    // A dialog closed by mistake comes back as it was; a moment later the text is nobody's business any more.
    const forget = setTimeout(() => setForm(EMPTY), FORGET_AFTER_MS);
    return () => clearTimeout(forget);
  }, [isOpen, initialTopic]);

  const isBugReport = topic === 'Bug report';
  const attach = isBugReport && form.includeDiagnostics;
  const account = auth.user?.email ?? '';
  const replyTo = account || form.contact.trim();
  const subject = form.subject.trim();
  const message = form.message.trim();
  const report = subject ? `${subject}\n\n${message}` : message;
  const sending = form.send.state === 'sending';
  const canSend =
    !sending &&
    message !== '' &&
    (attach ? report.length <= BUG_REPORT_MAX_CHARS : auth.isAuthenticated && subject !== '');

  const pageCounts = () => ({
    renderer_rows_by_day: rowsByDay(
      taskEvents.tasks,
      settings.settings.timezone || Intl.DateTimeFormat().resolvedOptions().timeZone,
    ),
    renderer_primed: taskEvents.primed,
  });

  const submit = async (event: FormEvent) => {
    event.preventDefault();
    const api = desktopApi();
    if (!canSend || !api) return;
    change({ send: { state: 'sending' } });
    const fallback = attach
      ? 'Could not send. Try again, or use Export diagnostics.'
      : 'Could not send. Try again.';
    const failed = (reason?: string) =>
      change({ send: { state: 'error', message: reason && !CODE_PATTERN.test(reason) ? reason : fallback } });
    try {
      if (attach) {
        const answer = await api.diagnostics.submitReport({
          tester_text: report,
          contact: replyTo,
          ...pageCounts(),
        });
        if (!answer?.success) return failed(answer?.error);
        change({ send: { state: 'success', reference: answer.report_id }, subject: '', message: '' });
      } else {
        const answer = await api.support.sendHelpMessage({ topic, subject, message });
        if (!answer || answer.error) return failed(answer?.error);
        change({ send: { state: 'success' }, subject: '', message: '' });
      }
    } catch (error) {
      change({ send: { state: 'error', message: ownMessageOf(error) || 'Could not send. Try again.' } });
    }
  };

  const exportDiagnostics = async () => {
    if (form.exporting === 'exporting') return;
    change({ exporting: 'exporting' });
    const answer = await desktopApi()
      ?.diagnostics.exportReport(pageCounts())
      .catch(() => undefined);
    change({ exporting: answer?.success ? 'done' : 'idle' });
    if (!answer?.success && !(answer && 'canceled' in answer)) {
      toast.error('The diagnostics could not be saved. Try another folder.');
    }
  };

  return (
    <Dialog open={isOpen} onClose={onClose} title="Need a hand?" closeLabel="Close help" label="Help">
      <form onSubmit={submit} className="flex flex-col gap-4">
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
              onSelect: () => setTopic(name),
            }))}
          />
        </div>
        <TextField
          label="Subject"
          placeholder="Brief summary…"
          maxLength={200}
          value={form.subject}
          onChange={(event) => change({ subject: event.target.value })}
        />
        <TextArea
          label="Message"
          placeholder="Tell us what's going on…"
          maxLength={attach ? BUG_REPORT_MAX_CHARS : MESSAGE_MAX_CHARS}
          value={form.message}
          onChange={(event) => change({ message: event.target.value })}
        />
        {isBugReport && (
          <div className="flex flex-col gap-2">
            <div className="flex flex-wrap items-center gap-x-3 gap-y-1">
              <label className="flex h-7 items-center gap-2">
                <input
                  type="checkbox"
                  className="size-4 accent-(--accent-fill)"
                  checked={form.includeDiagnostics}
                  onChange={(event) => change({ includeDiagnostics: event.target.checked })}
                />
                Include diagnostic data
              </label>
              <Button
                size="small"
                look="quiet"
                aria-expanded={form.showDisclosure}
                onClick={() => change({ showDisclosure: !form.showDisclosure })}
              >
                What's included
              </Button>
              <Button
                size="small"
                look="quiet"
                className="ml-auto"
                disabled={form.exporting === 'exporting'}
                onClick={exportDiagnostics}
              >
                {
                  {
                    idle: 'Export diagnostics instead',
                    exporting: 'Exporting diagnostics…',
                    done: 'Diagnostics exported',
                  }[form.exporting]
                }
              </Button>
            </div>
            {form.showDisclosure && <p className="text-12 text-soft">{DIAGNOSTICS_DISCLOSURE}</p>}
            {attach && !account && (
              <TextField
                type="email"
                label="Contact email (optional)"
                placeholder="you@example.com"
                maxLength={320}
                value={form.contact}
                onChange={(event) => change({ contact: event.target.value })}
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
