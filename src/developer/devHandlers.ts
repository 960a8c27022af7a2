import { failed, ONE_HOUR_MS, type Settings } from '@workmosaic/shared';
import { z } from 'zod';
import type { TypedNumber } from '../bridge/channels/developer.ts';
import type { SetupItem } from '../bridge/channels/support.ts';
import { registerHandlers } from '../bridge/handlers.ts';
import { checkAndRollover } from '../commands/index.ts';
import type { ChannelRegistry } from '../platform/platform.ts';
import type { DesktopSettingsManager } from '../settings/index.ts';
import { sessionBlockStore } from '../stats/index.ts';
import { clearAllStats } from './clearAllStats.ts';
import { type DevDeps, localDays, SUCCESS } from './devDeps.ts';

const SAMPLE_BROWSER = 'Firefox';
const SAMPLE_GAP_SEC = 900;

const typedNumber = z.union([z.number(), z.string()]).nullish().catch(null);
const browserName = z.string().nullish();

function settingsGuard({ services }: DevDeps, missing: string) {
  return <Answer>(act: (manager: DesktopSettingsManager) => Answer) => {
    const manager = services.settingsManager;
    return manager ? act(manager) : failed(missing);
  };
}

export function registerDevHandlers(registry: ChannelRegistry, deps: DevDeps) {
  const always = registerHandlers(registry, { 'dev:isAvailable': () => !deps.app.packaged });
  return deps.app.packaged ? always : [...always, ...registerDevelopmentHandlers(registry, deps)];
}

function registerDevelopmentHandlers(registry: ChannelRegistry, deps: DevDeps) {
  const withSettings = settingsGuard(deps, 'settings_manager_not_initialized');
  /** Changes settings without telling the pages, which see the change when they are loaded next. */
  const changeSilently = (changes: Partial<Settings>) => () =>
    withSettings((manager) => manager.update(changes, { silent: true }).then(() => SUCCESS));

  return registerHandlers(registry, {
    'dev:sendDailyEmailNow': () => withSettings(deps.sendDailyEmailNow),
    'dev:resetWhatsNew': changeSilently({ whats_new_seen_version: null }),
    'dev:resetProductTour': changeSilently({ product_tour_state: 'pending' }),
    'dev:showSetupWindow': {
      args: [browserName],
      handle(_sender, browser) {
        const window = deps.getMainWindow();
        if (window?.isDestroyed() !== false) return failed('no_main_window');
        const item: SetupItem = browser
          ? { kind: 'browser', browser, gapSec: SAMPLE_GAP_SEC }
          : { kind: 'accessibility' };
        window.push('setup-items', { items: [item] });
        return SUCCESS;
      },
    },
    'dev:seedBrowserGap': {
      args: [browserName, typedNumber],
      handle(_sender, browser, gapSec) {
        const nudges = deps.services.setupNudges;
        if (!nudges) return failed('setup_nudges_not_initialized');
        nudges.seed(browser || SAMPLE_BROWSER, Number(gapSec) || SAMPLE_GAP_SEC);
        return SUCCESS;
      },
    },
    'dev:resetSetupNudges': () =>
      withSettings(async (manager) => {
        // The command router also tells the pages, which would otherwise write their stale copy back.
        await manager._dispatchSettingsUpdate({ setup_nudge_state: null });
        deps.services.setupNudges?.reset();
        return SUCCESS;
      }),
    'dev:getBlocks': () =>
      withSettings(({ settings }) => ({
        ...SUCCESS,
        blocksLeft: settings.blocks_left,
        dailyQuota: settings.daily_quota,
      })),
    'dev:setBlocks': {
      args: [typedNumber, typedNumber],
      handle: (_sender, blocksLeft, dailyQuota) =>
        withSettings((manager) => setBlocks(deps, manager, countOf(blocksLeft), countOf(dailyQuota))),
    },
    'dev:forceRollover': () =>
      withSettings(async (manager) => {
        const last_active_day = localDays(deps, manager).yesterday;
        await manager._dispatchSettingsUpdate({ last_active_day, spent_days: null });
        await checkAndRollover(manager);
        const { blocks_left, daily_quota, streak } = manager.settings;
        return { ...SUCCESS, blocks_left, daily_quota, streak };
      }),
    'dev:clearAllStats': () => withSettings((manager) => clearAllStats(deps, manager)),
  });
}

export function registerDebugHandlers(registry: ChannelRegistry, deps: DevDeps) {
  if (deps.app.packaged) return [];
  const withSettings = settingsGuard(deps, 'SettingsManager not initialized');
  const allowanceOf = ({ blocks_left, streak, last_active_day }: Settings) => ({
    blocks_left,
    streak,
    last_active_day,
  });

  return registerHandlers(registry, {
    'debug:simulateBlocksReset': () =>
      withSettings(async (manager) => {
        const prev = {
          ...allowanceOf(manager.settings),
          last_streak_date: manager.settings.last_streak_date,
        };
        const last_active_day = localDays(deps, manager).yesterday;
        await manager._dispatchSettingsUpdate({ last_active_day, spent_days: null });
        const check = await checkAndRollover(manager);
        return { ...SUCCESS, prev, after: allowanceOf(manager.settings), ...check };
      }),
    'debug:setLastBlocksReset': {
      args: [z.number()],
      refuse: ({ message }) => failed(message),
      handle: (_sender, hoursAgo) =>
        withSettings(async (manager) => {
          const last_streak_date = deps.now() - hoursAgo * ONE_HOUR_MS;
          await manager._dispatchSettingsUpdate({ last_streak_date });
          return { ...SUCCESS, last_streak_date };
        }),
    },
    'debug:blocksStatus': () =>
      withSettings(({ settings: { blocks_left, streak, last_streak_date, today_blocked_count } }) => ({
        blocks_left,
        streak,
        last_streak_date: last_streak_date || 0,
        hours_since_reset: last_streak_date ? (deps.now() - last_streak_date) / ONE_HOUR_MS : null,
        today_blocked_count,
      })),
  });
}

/** Undefined for an empty field, which must not count as 0. */
function countOf(typed: TypedNumber | undefined): number | undefined {
  const count = String(typed ?? '').trim() === '' ? Number.NaN : Math.floor(Number(typed));
  return Number.isFinite(count) && count >= 0 ? count : undefined;
}

async function setBlocks(
  deps: DevDeps,
  manager: DesktopSettingsManager,
  blocksLeft?: number,
  quota?: number,
) {
  if (blocksLeft === undefined && quota === undefined) return failed('no_valid_values');
  const update: { blocks_left?: number; daily_quota?: number } = {};
  if (quota !== undefined) update.daily_quota = quota;
  if (blocksLeft !== undefined) {
    update.blocks_left = blocksLeft;
    // The blocks left are derived from today's stored row. Without a change of that row, they would soon be reset.
    const blockStore = sessionBlockStore(deps.services.blockStore, deps.services.authManager);
    const current = manager.settings.daily_quota;
    const dailyQuota = Math.max(blocksLeft, quota ?? current);
    if (blockStore && (quota !== undefined || dailyQuota !== current)) update.daily_quota = dailyQuota;
    const localDate = localDays(deps, manager).today;
    blockStore?.setUnblockDay({ localDate, unblocksUsed: dailyQuota - blocksLeft, dailyQuota });
  }
  await manager._dispatchSettingsUpdate(update);
  return { ...SUCCESS, ...update };
}
