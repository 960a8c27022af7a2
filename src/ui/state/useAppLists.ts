import { useMemo } from 'react';
import type { DesktopApi } from '../../bridge/desktopApi.ts';
import { desktopApi } from '../desktopApi.ts';
import { useRequest } from '../useRequest.ts';
import type { SettingsCopy } from './useSettingsCopy.ts';

export interface InstalledApp {
  name: string;
  isSuggested: boolean;
}

/** Where each list is read from after a change, and its key in the settings. */
const SOURCES = {
  noScanList: { read: 'getNoScanList', key: 'no_scan_list' },
  staticBlockList: { read: 'getStaticBlockList', key: 'static_block_list' },
  websiteAllowlist: { read: 'getWebsiteAllowlist', key: 'website_allowlist' },
  subjectiveBlockList: { read: 'getSubjectiveBlockList', key: 'subjective_block_list' },
} as const;

type ListName = keyof typeof SOURCES;

const NONE: never[] = [];

type TextRequest = (text: string) => Promise<unknown>;

async function readInstalledApps(): Promise<InstalledApp[]> {
  const apps = ((await desktopApi()?.getInstalledApps?.()) ?? []) as (string | InstalledApp)[];
  return apps.map((app) => (typeof app === 'string' ? { name: app, isSuggested: false } : app));
}

export function useAppLists({ settings, isLoading: awaitsSettings, take }: SettingsCopy) {
  const { answer: installedApps = NONE, loading: awaitsApps } = useRequest('installed', readInstalledApps);
  const isLoading = awaitsSettings || awaitsApps;
  const noScanList = settings.no_scan_list ?? NONE;
  const staticBlockList = settings.static_block_list ?? NONE;
  const websiteAllowlist = settings.website_allowlist ?? NONE;
  const subjectiveBlockList = settings.subjective_block_list ?? NONE;

  const operations = useMemo(() => {
    const takeList = (list: ListName, entries: unknown) =>
      take({ [SOURCES[list].key]: Array.isArray(entries) ? entries : [] });
    const reread = async (list: ListName) => takeList(list, await desktopApi()?.[SOURCES[list].read]());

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
          if (!words.refused) return takeList(list, answer);
          if (!answer) throw new Error(words.refused);
          await reread(list);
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
        await reread('noScanList');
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
  }, [take]);

  return useMemo(
    () => ({
      noScanList,
      staticBlockList,
      websiteAllowlist,
      subjectiveBlockList,
      installedApps,
      isLoading,
      ...operations,
    }),
    [
      noScanList,
      staticBlockList,
      websiteAllowlist,
      subjectiveBlockList,
      installedApps,
      isLoading,
      operations,
    ],
  );
}
