import { STRICTNESS_DESCRIPTIONS, type Strictness } from '../blocking/index.ts';
import { desktopApi } from '../desktopApi.ts';
import { Segments } from '../kit/index.ts';
import type { GuardAction } from '../lockdown/index.ts';
import { useRequirePermission } from '../permissions/index.ts';
import { showSaveFailure } from '../settings/index.ts';
import { useBlockerState } from '../state/index.ts';
import { Section } from './parts.tsx';
import { StrictnessDemo } from './StrictnessDemo.tsx';

const MODES = [
  { value: 'friendly', label: 'Friendly' },
  { value: 'strict', label: 'Strict' },
  { value: 'lockdown', label: 'Lockdown' },
] as const;

const LEAVING_LOCKDOWN = {
  friendly: {
    title: 'Switch to Friendly?',
    description: 'This is a less restrictive mode. Type the phrase to confirm.',
  },
  strict: {
    title: 'Disable Lockdown?',
    description: 'You are leaving Lockdown. Type the phrase to confirm.',
  },
};

export function StrictnessCard({
  guardAction,
  isLockdownActive,
}: {
  guardAction: GuardAction;
  isLockdownActive: boolean;
}) {
  const { blockerMode, setBlockerMode } = useBlockerState();
  const requirePermission = useRequirePermission();
  const shown: Strictness = isLockdownActive ? 'lockdown' : blockerMode === 'strict' ? 'strict' : 'friendly';
  const { word, text } = STRICTNESS_DESCRIPTIONS[shown];

  const apply = async (mode: Strictness) => {
    try {
      await setBlockerMode(mode === 'friendly' ? 'friendly' : 'strict');
      await desktopApi()?.updateSettings({ lockdown_enabled: mode === 'lockdown' });
    } catch (error) {
      console.error('[BlockSettings] apply mode failed:', error);
      showSaveFailure();
    }
  };
  const choose = async (mode: Strictness) => {
    if (mode === 'lockdown') return apply(mode);
    if (mode === 'friendly' && !(await requirePermission('notifications'))) return;
    guardAction(() => apply(mode), LEAVING_LOCKDOWN[mode]);
  };

  return (
    <Section
      title="Block strictness"
      description="How Workmosaic enforces a block when you try to open a blocked site or app."
      control={<Segments label="Block strictness" value={shown} options={MODES} onChange={choose} />}
    >
      <div className="flex items-center gap-6 border-line border-t pt-3">
        <p className="flex-1 text-soft">
          <strong className="font-semibold text-text">{word}</strong>
          {text}
        </p>
        <StrictnessDemo mode={shown} />
      </div>
    </Section>
  );
}
