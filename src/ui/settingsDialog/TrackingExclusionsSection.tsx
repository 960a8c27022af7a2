import { equalsIgnoreCase, excludedSiteOf } from '@workmosaic/shared';
import { desktopApi } from '../desktopApi.ts';
import { Row } from '../kit/index.ts';
import { AddAppOrSitePicker, BlockListItem } from '../listPickers/index.ts';
import { useSaveSystemSetting } from '../settings/index.ts';
import { useSettingsState } from '../state/index.ts';
import { useRequest } from '../useRequest.ts';

function useExclusions(key: 'tracking_excluded_apps' | 'tracking_excluded_sites') {
  const names = useSettingsState().settings[key] ?? [];
  const save = useSaveSystemSetting();
  return {
    names,
    add: (name: string) =>
      names.some((listed) => equalsIgnoreCase(listed, name)) || save({ [key]: [...names, name] }),
    remove: (name: string) => save({ [key]: names.filter((listed) => listed !== name) }),
  };
}

export function TrackingExclusionsSection() {
  const apps = useExclusions('tracking_excluded_apps');
  const sites = useExclusions('tracking_excluded_sites');
  const { answer: candidates = [] } = useRequest('excludable', () => desktopApi()?.getExcludableApps());
  return (
    <Row
      label="Excluded sites and apps"
      description="Workmosaic records no time for these and they never appear on your timeline."
    >
      {apps.names.length + sites.names.length > 0 && (
        <ul className="-mx-2">
          {apps.names.map((name) => (
            <BlockListItem key={name} name={name} isWebsite={false} onRemove={() => apps.remove(name)} />
          ))}
          {sites.names.map((name) => (
            <BlockListItem key={name} name={name} isWebsite onRemove={() => sites.remove(name)} />
          ))}
        </ul>
      )}
      <AddAppOrSitePicker
        verb="exclude"
        siteOf={excludedSiteOf}
        installedApps={candidates}
        excludeApps={apps.names}
        onAddApp={apps.add}
        onAddWebsite={sites.add}
      />
    </Row>
  );
}
