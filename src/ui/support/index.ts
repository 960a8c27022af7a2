/** What the maker tells the person: the support chat and the release notes. */

export { SupportAssistant } from './SupportAssistant.tsx';
export { WhatsNewModal } from './WhatsNewModal.tsx';
