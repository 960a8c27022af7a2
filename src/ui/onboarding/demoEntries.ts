/** Words too broad to tell a distraction from work. */
export const VAGUE_CATEGORY_WORDS: readonly string[] = [
  'social media',
  'youtube',
  'reddit',
  'news',
  'gaming',
  'tiktok',
  'instagram',
  'twitter',
  'x',
  'facebook',
  'apps',
  'phone',
  'web',
  'internet',
  'media',
];

const MIN_CATEGORY_CHARS = 8;
/** Of a category or an application's name. */
export const RULE_MAX_CHARS = 80;

/** Whether a distraction in the person's own words says enough to be recognised, else what to say. */
export function checkCategoryVagueness(text: string): { tooVague: boolean; reason?: string } {
  const category = text.trim().toLowerCase();
  if (category.length < MIN_CATEGORY_CHARS) {
    return {
      tooVague: true,
      reason: 'Add more detail. Workmosaic needs something specific to look for.',
    };
  }
  if (VAGUE_CATEGORY_WORDS.includes(category)) {
    return { tooVague: true, reason: `Too broad. What about "${category}" distracts you?` };
  }
  return { tooVague: false };
}

export interface HighRiskSite {
  matches: readonly string[];
  copy: string;
  suggestedCategory: string;
}

const highRiskSite = (site: string, suggestedCategory: string, ...matches: string[]): HighRiskSite => ({
  matches,
  copy: `Block specific ${site} content instead, like "${suggestedCategory}".`,
  suggestedCategory,
});

/** Sites that hold work as well: a narrower category serves better than the whole site. */
export const HIGH_RISK_SITES: readonly HighRiskSite[] = [
  highRiskSite('Reddit', 'Reddit drama threads', 'reddit.com'),
  highRiskSite('YouTube', 'gaming videos on YouTube', 'youtube.com'),
  highRiskSite('Twitter', 'political arguments on Twitter', 'twitter.com', 'x.com'),
  highRiskSite('LinkedIn', 'thought-leader posts on LinkedIn', 'linkedin.com'),
];

export const highRiskSiteEntry = (host: string): HighRiskSite | undefined =>
  HIGH_RISK_SITES.find(({ matches }) => matches.includes(host.toLowerCase()));

/** Width in pixels of the hint that offers to move a typed site to the websites. */
export const DOMAIN_NUDGE_WIDTH = 460;
