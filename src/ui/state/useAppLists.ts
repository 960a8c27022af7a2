import type { NoScanRow } from '@workmosaic/shared';
import { useCallback, useEffect, useMemo, useState } from 'react';
import type { DesktopApi } from '../../bridge/desktopApi.ts';
import { desktopApi } from '../desktopApi.ts';
import { useSettingsPush } from './settingsPush.ts';

export interface InstalledApp {
  name: string;
  isSuggested: boolean;
}

interface Lists {
  noScanList: NoScanRow[];
  staticBlockList: string[];
  websiteAllowlist: string[];
  subjectiveBlockList: string[];
}

const NO_LISTS: Lists = {
  noScanList: [],
  staticBlockList: [],
  websiteAllowlist: [],
  subjectiveBlockList: [],
};

/** Where each list is read from, and under which settings key its pushes come. */
const SOURCES = {
  noScanList: { read: 'getNoScanList', key: 'no_scan_list' },
  staticBlockList: { read: 'getStaticBlockList', key: 'static_block_list' },
  websiteAllowlist: { read: 'getWebsiteAllowlist', key: 'website_allowlist' },
  subjectiveBlockList: { read: 'getSubjectiveBlockList', key: 'subjective_block_list' },
} as const;

type ListName = keyof typeof SOURCES;
const LIST_NAMES = Object.keys(SOURCES) as ListName[];

type TextRequest = (text: string) => Promise<unknown>;

export function useAppLists() {
  const [lists, setLists] = useState(NO_LISTS);
  const [installedApps, setInstalledApps] = useState<InstalledApp[]>([]);
  const [isLoading, setLoading] = useState(true);

  const reread = useCallback(async (names: readonly ListName[] = LIST_NAMES) => {
    const api = desktopApi();
    if (!api) return;
    const answers = await Promise.all(
      names.map(async (name) => {
        const read = api[SOURCES[name].read] as (() => Promise<unknown>) | undefined;
        return read ? ([name, (await read()) ?? []] as const) : null;
      }),
    );
    const known = answers.filter((answer) => answer !== null);
    setLists((current) => ({ ...current, ...Object.fromEntries(known) }));
  }, []);

  const readInstalledApps = useCallback(async () => {
    const apps = ((await desktopApi()?.getInstalledApps?.()) ?? []) as (string | InstalledApp)[];
    setInstalledApps(apps.map((app) => (typeof app === 'string' ? { name: app, isSuggested: false } : app)));
  }, []);

  useEffect(() => {
    Promise.all([reread(), readInstalledApps()])
      .catch((error) => console.error('[useAppLists] Failed to load the lists:', error))
      .finally(() => setLoading(false));
  }, [reread, readInstalledApps]);

  useSettingsPush(
    (changes) => {
      const pushed = LIST_NAMES.filter((name) => Array.isArray(changes[SOURCES[name].key]));
      if (pushed.length === 0) return false;
      const next = Object.fromEntries(pushed.map((name) => [name, changes[SOURCES[name].key]]));
      setLists((current) => ({ ...current, ...next }));
      return true;
    },
    () => reread().catch((error) => console.error('[useAppLists] Failed to read the lists again:', error)),
  );

  const operations = useMemo(() => {
    /** One change of a list: refuse what is empty, ask, and take the new list or read it again. */
    const change =
      (
        member: keyof DesktopApi,
        list: ListName,
        words: { missing: string; empty?: string; refused?: string },
      ) =>
      async (text: string) => {
        try {
          const ask = desktopApi()?.[member] as TextRequest | undefined;
          if (!ask) throw new Error(words.missing);
          const entry = words.empty ? text.trim() : text;
          if (words.empty && !entry) throw new Error(words.empty);
          const answer = await ask(entry);
          if (!words.refused) {
            setLists((current) => ({ ...current, [list]: Array.isArray(answer) ? answer : [] }));
            return;
          }
          if (!answer) throw new Error(words.refused);
          await reread([list]);
        } catch (error) {
          console.error('[useAppLists]', member, 'failed:', error);
          throw error;
        }
      };

    const noScan = 'No-scan list API not available';
    const websites = 'Website allowlist API not available';
    const fixed = 'Static block list API not available';
    const described = 'Subjective block list API not available';
    return {
      addToNoScanList: change('addToNoScanList', 'noScanList', {
        missing: noScan,
        empty: 'App name cannot be empty',
        refused: 'Failed to add app to no-scan list',
      }),
      removeFromNoScanList: change('removeFromNoScanList', 'noScanList', {
        missing: noScan,
        refused: 'Failed to remove app from no-scan list',
      }),
      restoreNoScanDefaults: async () => {
        const restore = desktopApi()?.restoreNoScanDefaults;
        if (!restore) throw new Error('restoreNoScanDefaults API not available');
        await restore();
        await reread(['noScanList']);
      },
      addToWebsiteAllowlist: change('addToWebsiteAllowlist', 'websiteAllowlist', {
        missing: websites,
        empty: 'Website cannot be empty',
      }),
      removeFromWebsiteAllowlist: change('removeFromWebsiteAllowlist', 'websiteAllowlist', {
        missing: websites,
      }),
      addToStaticBlockList: change('addToStaticBlockList', 'staticBlockList', {
        missing: fixed,
        empty: 'App name cannot be empty',
        refused: 'Failed to add app to static block list',
      }),
      removeFromStaticBlockList: change('removeFromStaticBlockList', 'staticBlockList', {
        missing: fixed,
        refused: 'Failed to remove app from static block list',
      }),
      addToSubjectiveBlockList: change('addToSubjectiveBlockList', 'subjectiveBlockList', {
        missing: described,
        empty: 'Description cannot be empty',
        refused: 'Failed to add description to subjective block list',
      }),
      removeFromSubjectiveBlockList: change('removeFromSubjectiveBlockList', 'subjectiveBlockList', {
        missing: described,
        refused: 'Failed to remove description from subjective block list',
      }),
    };
  }, [reread]);

  return useMemo(
    () => ({ ...lists, installedApps, isLoading, ...operations }),
    [lists, installedApps, isLoading, operations],
  );
}
