import { useCallback, useEffect, useRef, useState } from 'react';
import { toast } from 'sonner';
import { type Outcome, type Report, sendReport } from './sendReport.ts';

const FORGET_AFTER_MS = 200;
const NOTICE = 'help-report-';
const DEFAULT_TOPIC = 'Bug report';

const EMPTY = {
  subject: '',
  message: '',
  contact: '',
  includeDiagnostics: true,
  send: { state: 'idle' } as { state: 'idle' | 'sending' } | Outcome,
};

type Form = typeof EMPTY & { topic: string };

/** One text on its way. `notice` is the id of the toast that tells what became of it. */
interface Sending {
  report: Report;
  notice: string;
}

let sendings = 0;

/**
 * The text that a person writes to the makers, until it has arrived. A text that is changed while it is on its way is
 * a new one: the answer to the old one leaves it alone, and a notice tells that answer.
 */
export function useHelpForm(isOpen: boolean, initialTopic = DEFAULT_TOPIC) {
  const [form, setForm] = useState<Form>({ ...EMPTY, topic: initialTopic });
  /** The form as it was last sent, until a field changes. */
  const sent = useRef<Sending>(undefined);
  const isSeen = useRef(isOpen);
  isSeen.current = isOpen;
  const isGone = useRef(false);

  const hasUnsent = form.send.state === 'sending' || (form.send.state === 'error' && form.message !== '');
  const keeps = useRef(hasUnsent);
  keeps.current = hasUnsent;
  useEffect(() => {
    if (isOpen) {
      if (!keeps.current) setForm((current) => ({ ...current, topic: initialTopic }));
      return;
    }
    // A dialog closed by mistake comes back as it was; a moment later the text is nobody's business any more.
    const forget = setTimeout(() => {
      if (!keeps.current) setForm((current) => ({ ...EMPTY, topic: current.topic }));
    }, FORGET_AFTER_MS);
    return () => clearTimeout(forget);
  }, [isOpen, initialTopic]);

  const deliver = useCallback(async (sending: Sending) => {
    const isInForm = () => sent.current === sending;
    toast.dismiss(sending.notice);
    if (isInForm()) setForm((current) => ({ ...current, send: { state: 'sending' } }));
    const outcome = await sendReport(sending.report);
    const isRead = isInForm() && isSeen.current;
    if (isInForm()) {
      const isSent = outcome.state === 'success';
      setForm(({ topic, ...current }) =>
        isSent && !isRead
          ? { ...EMPTY, topic }
          : { ...current, topic, ...(isSent && { subject: '', message: '' }), send: outcome },
      );
      if (isSent) sent.current = undefined;
    }
    if (!isRead) tell(sending, outcome, isGone.current ? undefined : () => void deliver(sending));
  }, []);

  // The next person at this computer neither sees nor sends what this one wrote.
  useEffect(() => {
    isGone.current = false;
    return () => {
      isGone.current = true;
      sent.current = undefined;
      for (const { id } of toast.getToasts()) if (String(id).startsWith(NOTICE)) toast.dismiss(id);
    };
  }, []);

  return {
    form,
    write(part: Partial<Omit<Form, 'send'>>) {
      // A failed message is being written anew; one on its way goes on without the form.
      if (form.send.state === 'error' && sent.current) toast.dismiss(sent.current.notice);
      sent.current = undefined;
      setForm((current) => ({
        ...current,
        ...part,
        ...(current.send.state === 'sending' && { send: { state: 'idle' } }),
      }));
    },
    send(report: Report) {
      sent.current = { report, notice: sent.current?.notice ?? `${NOTICE}${++sendings}` };
      void deliver(sent.current);
    },
  };
}

function tell({ notice: id }: Sending, outcome: Outcome, again?: () => void): void {
  if (outcome.state === 'success') {
    const { reference } = outcome;
    toast.success('Your message has arrived.', {
      id,
      duration: 10_000,
      description: reference && `Reference: ${reference}`,
    });
  } else {
    toast.error("Your message hasn't arrived.", {
      id,
      duration: Number.POSITIVE_INFINITY,
      description: outcome.message,
      action: again && { label: 'Send again', onClick: again },
    });
  }
}
