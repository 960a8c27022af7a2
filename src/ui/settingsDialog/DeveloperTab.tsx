import { useCallback, useEffect, useState } from 'react';
import { desktopApi } from '../desktopApi.ts';
import { Button, Code, Panel, Row, RowCard, TextField } from '../kit/index.ts';
import { DeveloperActionRow } from './DeveloperActionRow.tsx';
import * as actions from './developerActions.ts';

const RUN = ['Run', 'Running…'] as const;
const RESET = ['Reset', 'Resetting…'] as const;

const SETUP_SAMPLES = [
  { label: 'Accessibility', browser: undefined },
  { label: 'Chrome', browser: 'Google Chrome' },
  { label: 'Safari', browser: 'Safari' },
];

const showSetupPrompt = (browser?: string) =>
  desktopApi()
    ?.dev.showSetupWindow(browser)
    .catch(() => undefined);

function PassesCard() {
  return (
    <RowCard>
      <DeveloperActionRow
        label="Run stretch edit pass"
        description="Runs the stretch edit now over the last 7 days: every settled stretch not yet placed gets grouped and named. Open the Timeline to see the result."
        button={RUN}
        action={actions.runEditPass}
      />
      <DeveloperActionRow
        label="Run profile pass"
        description="Runs the weekly work-profile pass now over the last 14 days, ignoring the weekly schedule and the first-run data gate. Suggestions land on Home."
        button={RUN}
        action={actions.runProfilePass}
      />
      <DeveloperActionRow
        label="Export experiment data"
        description={
          <>
            Zips <Code>logs/task-deltas.jsonl</Code> and <Code>logs/task-spans.jsonl</Code> (the recorder's
            ledger and the span ledger) to a file you pick.
          </>
        }
        button={['Export', 'Exporting…']}
        action={actions.exportLedgers}
      />
      <Row
        label="Show setup prompt"
        description="Opens the team member's setup modal for one item. Not now closes it; the real one returns on its own."
        control={SETUP_SAMPLES.map(({ label, browser }) => (
          <Button key={label} onClick={() => showSetupPrompt(browser)}>
            {label}
          </Button>
        ))}
      />
    </RowCard>
  );
}

function ResetsCard() {
  return (
    <RowCard>
      <DeveloperActionRow
        label="Reset setup nudges"
        description="Clears the setup-card / toast dismissals, per-browser toast dates, the one-time daily-email reminder stamp, and the in-memory browser-gap counters."
        button={RESET}
        action={actions.resetSetupNudges}
      />
      <DeveloperActionRow
        label="Reset product tour"
        description="Re-arms the post-onboarding walkthrough so it runs again on the next app reload."
        button={RESET}
        action={actions.resetProductTour}
      />
      <DeveloperActionRow
        label="Reset patch notes"
        description={
          <>
            Clears the seen-version stamp so this build's <Code>PATCH_NOTES</Code> shows again on the next app
            reload.
          </>
        }
        button={RESET}
        action={actions.resetPatchNotes}
      />
    </RowCard>
  );
}

function BlocksCard() {
  const [fields, setFields] = useState({ blocks_left: '', daily_quota: '' });
  const load = useCallback(async () => {
    const answer = await desktopApi()
      ?.dev.getBlocks()
      .catch(() => undefined);
    if (answer?.success)
      setFields({ blocks_left: String(answer.blocksLeft), daily_quota: String(answer.dailyQuota) });
  }, []);
  useEffect(() => void load(), [load]);
  return (
    <RowCard>
      <DeveloperActionRow
        label="Daily blocks"
        description={
          <>
            <Code>blocks_left</Code> is the live remaining count for today — changing it takes effect{' '}
            <b>immediately</b> (set to 0 to test the out-of-blocks / phrase-challenge state).{' '}
            <Code>daily_quota</Code> is only what <Code>blocks_left</Code>{' '}
            <b>resets to at the next day rollover</b>, so changing it alone shows no effect until a rollover —
            use “Force day rollover” below to test it.
          </>
        }
        button={['Apply', 'Setting…']}
        action={actions.applyBlocks(fields.blocks_left, fields.daily_quota)}
      >
        <div className="grid w-60 grid-cols-2 gap-3">
          {Object.entries(fields).map(([name, value]) => (
            <TextField
              key={name}
              label={name}
              type="number"
              min={0}
              value={value}
              onChange={(event) => setFields({ ...fields, [name]: event.target.value })}
            />
          ))}
        </div>
      </DeveloperActionRow>
      <DeveloperActionRow
        label="Force day rollover"
        description={
          <>
            Back-dates <Code>last_active_day</Code> to yesterday and runs the rollover:{' '}
            <Code>blocks_left</Code> re-derives to the full <Code>daily_quota</Code> (today has no unblock
            row), today’s counters zero out, and the streak advances.
          </>
        }
        button={['Roll over', 'Rolling…']}
        action={actions.forceRollover(load)}
      />
    </RowCard>
  );
}

export function DeveloperTab() {
  return (
    <Panel title="Developer" description="Local-only commands. Hidden in packaged builds.">
      <RowCard>
        <DeveloperActionRow
          label="Clear all statistics data"
          description="Deletes the signed-in user’s local block history, unblock ledger and timeline rows (plus the frozen cloud rows), zeroes today/lifetime/weekly counters, and resets the streak."
          button={['Clear', 'Clearing…']}
          question="This will permanently delete all block history, task history, daily checkpoints, and reset your streak + counters for the signed-in user. Continue?"
          action={actions.clearStatistics}
        />
      </RowCard>
      <PassesCard />
      <ResetsCard />
      <BlocksCard />
    </Panel>
  );
}
