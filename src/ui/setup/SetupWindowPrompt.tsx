/** Leads to a missing browser extension; never opens until the background names one. */
export function SetupWindowPrompt(_props: { suspended: boolean; onOpenChange: (open: boolean) => void }) {
  return null;
}
