import { isDomainName } from '../browsers/index.ts';

/** Characters that all described distractions share: they travel with every request that judges a page. */
const SUBJECTIVE_BUDGET = 500;

export interface SubjectiveBudget {
  used: number;
  budget: number;
  /** How many rules, from the first on, are enforced. */
  enforcedCount: number;
}

/** A rule's length, with the separator that stands before every rule but the first. */
const costOf = (rule: string, index: number) => rule.length + (index > 0 ? 1 : 0);

/** How far the rules fit. From the first that doesn't, none is enforced, even if a later one would fit. */
export function subjectiveBudget(rules: readonly string[]): SubjectiveBudget {
  let used = 0;
  let enforcedCount = 0;
  for (const rule of rules) {
    const cost = costOf(rule, enforcedCount);
    if (used + cost > SUBJECTIVE_BUDGET) break;
    used += cost;
    enforcedCount++;
  }
  return { used, budget: SUBJECTIVE_BUDGET, enforcedCount };
}

export function canAddSubjectiveRule(rules: readonly string[], rule: string): boolean {
  const { used, budget, enforcedCount } = subjectiveBudget(rules);
  return enforcedCount === rules.length && used + costOf(rule, rules.length) <= budget;
}

/** Whether an entry of the block list is a website, with or without a path; anything else is an application. */
export const isWebsiteRule = (entry: string): boolean => isDomainName(entry.split('/', 1)[0]);
