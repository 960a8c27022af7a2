import { PersonStanding } from 'lucide-react';
import { useEffect, useState } from 'react';
import { captureEvent } from '../analytics/index.ts';
import { Button } from '../kit/index.ts';
import { useGrant } from '../permissions/index.ts';
import { NudgeToast, useMayAsk } from './NudgeToast.tsx';
import { axToastDismissed, dismissAxToast } from './session.ts';

export function AccessibilityToast({ suspended = false }: { suspended?: boolean }) {
  const mayAsk = useMayAsk();
  const { granted, request } = useGrant('accessibility', '[AccessibilityToast]');
  const [isDismissed, setDismissed] = useState(axToastDismissed);
  const shows = mayAsk && granted === false && !isDismissed && !suspended;
  useEffect(() => {
    if (shows) captureEvent('ax_toast_shown');
  }, [shows]);
  if (!shows) return null;

  const grant = () => {
    captureEvent('ax_toast_grant_clicked');
    void request();
  };
  const dismiss = () => {
    dismissAxToast();
    setDismissed(true);
    captureEvent('ax_toast_dismissed');
  };
  return (
    <NudgeToast
      icon={<PersonStanding />}
      title="Window titles are missing"
      body="Your time is tracked by app only. Workmosaic needs Accessibility to read windows."
      onDismiss={dismiss}
    >
      <Button look="primary" size="small" onClick={grant}>
        Grant Accessibility
      </Button>
    </NudgeToast>
  );
}
