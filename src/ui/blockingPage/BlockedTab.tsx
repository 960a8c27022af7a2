import { formatCount } from '@workmosaic/shared';
import { useState } from 'react';
import { canAddSubjectiveRule, isWebsiteRule, subjectiveBudget } from '../blocking/index.ts';
import { normalizeBlockPattern } from '../browsers/index.ts';
import { AddAppOrSitePicker, BlockListItem } from '../listPickers/index.ts';
import type { GuardAction } from '../lockdown/index.ts';
import { useAppListsState } from '../state/index.ts';
import { appDisplayName } from '../surfaces/index.ts';
import { AddSentence, ListNote, logFailure, Section, SentenceItem, Tag } from './parts.tsx';

interface Props {
  guardAction: GuardAction;
}

export function BlockedTab(props: Props) {
  return (
    <>
      <StaticList {...props} />
      <SubjectiveList {...props} />
    </>
  );
}

function StaticList({ guardAction }: Props) {
  const { staticBlockList, installedApps, isLoading, addToStaticBlockList, removeFromStaticBlockList } =
    useAppListsState();
  /** They are stored in lower case. */
  const nameOfApp = (entry: string) =>
    installedApps.find(({ name }) => name.toLowerCase() === entry)?.name ?? appDisplayName(entry);
  const remove = (entry: string) =>
    guardAction(
      () => removeFromStaticBlockList(entry).catch(logFailure('[BlockedTab] remove blocked failed:')),
      {
        title: 'Remove Blocked App',
        description: 'This will unblock this app during focus time. Type the phrase to confirm.',
      },
    );

  return (
    <Section title="Blocked apps & websites">
      {isLoading ? (
        <ListNote>Loading…</ListNote>
      ) : staticBlockList.length === 0 ? (
        <ListNote>No apps blocked yet. Add apps you want to block during focus time.</ListNote>
      ) : (
        <ul className="-mx-2">
          {[...new Set(staticBlockList)].map((entry) => (
            <BlockListItem
              key={entry}
              name={isWebsiteRule(entry) ? entry : nameOfApp(entry)}
              isWebsite={isWebsiteRule(entry)}
              onRemove={() => remove(entry)}
            />
          ))}
        </ul>
      )}
      <AddAppOrSitePicker
        installedApps={installedApps}
        excludeApps={staticBlockList}
        sitesPlaceholder="example.com or example.com/feed"
        siteOf={normalizeBlockPattern}
        onAddApp={(name) => addToStaticBlockList(name).catch(logFailure('[BlockedTab] add app failed:'))}
        onAddWebsite={(site) => addToStaticBlockList(site).catch(logFailure('[BlockedTab] add site failed:'))}
      />
    </Section>
  );
}

function SubjectiveList({ guardAction }: Props) {
  const {
    subjectiveBlockList: rules,
    addToSubjectiveBlockList,
    removeFromSubjectiveBlockList,
  } = useAppListsState();
  const [error, setError] = useState<string | null>(null);
  const { used, budget, enforcedCount } = subjectiveBudget(rules);

  const remove = (rule: string) =>
    guardAction(
      () => removeFromSubjectiveBlockList(rule).catch(logFailure('[BlockedTab] remove subjective failed:')),
      {
        title: 'Remove Blocking Rule',
        description: 'This will stop blocking this type of content. Type the phrase to confirm.',
      },
    );
  const add = async (rule: string) => {
    const fits = canAddSubjectiveRule(rules, rule);
    setError(fits ? null : `Over the ${budget} character limit. Remove a rule or shorten this one.`);
    try {
      if (fits) await addToSubjectiveBlockList(rule);
      return fits;
    } catch (failure) {
      console.error('[BlockedTab] add subjective failed:', failure);
      return false;
    }
  };

  return (
    <Section
      title="Subjective blocklist"
      description="Describe types of content to block."
      control={
        <span className="tabular text-12 text-soft">
          {formatCount(used)} / {formatCount(budget)} characters
        </span>
      }
    >
      {rules.length === 0 ? (
        <ListNote>No content descriptions added yet.</ListNote>
      ) : (
        <ul className="-mx-2">
          {rules.map((rule, index) => (
            <SentenceItem key={rule} removeLabel={`Remove ${rule}`} onRemove={() => remove(rule)}>
              <span className={index < enforcedCount ? undefined : 'text-faint'}>{rule}</span>
              {index >= enforcedCount && <Tag>Not enforced - over the {budget} character limit</Tag>}
            </SentenceItem>
          ))}
        </ul>
      )}
      <AddSentence
        label="Content to block"
        placeholder="e.g. fantasy football scores"
        error={error}
        onType={() => setError(null)}
        onAdd={add}
      />
    </Section>
  );
}
