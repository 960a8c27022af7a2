import { messageOf } from '@workmosaic/shared';
import { type ReactNode, useState } from 'react';
import { desktopApi } from '../desktopApi.ts';
import { Button, ConfirmDialog, cx, Row } from '../kit/index.ts';
import type { ActionResult, DeveloperAction } from './developerActions.ts';

interface DeveloperActionRowProps {
  label: string;
  description: ReactNode;
  /** The button's text at rest, and while the action runs. */
  button: readonly [string, string];
  action: DeveloperAction;
  /** Asked first, where the action destroys something. */
  question?: string;
  /** The fields that the action reads. */
  children?: ReactNode;
}

export function DeveloperActionRow({
  label,
  description,
  button,
  action,
  question,
  children,
}: DeveloperActionRowProps) {
  const [state, setState] = useState<ActionResult | 'running'>();
  const [isAsking, setAsking] = useState(false);
  const run = async () => {
    const api = desktopApi();
    if (!api) return;
    setState('running');
    setState(await action(api).catch((error) => ({ message: messageOf(error), error: true })));
  };
  const isRunning = state === 'running';
  const text = button[isRunning ? 1 : 0];
  return (
    <Row
      label={label}
      description={description}
      control={
        <Button
          look={question ? 'danger' : 'normal'}
          aria-label={`${text}: ${label}`}
          busy={isRunning}
          onClick={question ? () => setAsking(true) : run}
        >
          {text}
        </Button>
      }
    >
      {children}
      {state && !isRunning && (
        <p
          role="status"
          className={cx('selectable wrap-anywhere text-12', state.error ? 'text-bad' : 'text-good')}
        >
          {state.message}
        </p>
      )}
      {isAsking && question && (
        <ConfirmDialog
          title={label}
          question={question}
          confirmLabel="Continue"
          onConfirm={run}
          onClose={() => setAsking(false)}
        />
      )}
    </Row>
  );
}
