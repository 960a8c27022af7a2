let region: HTMLElement | undefined;

/** Has screen readers say what otherwise only shows for a moment. */
export function announce(text: string): void {
  if (!region?.isConnected) {
    region = document.createElement('div');
    region.setAttribute('aria-live', 'polite');
    region.className = 'sr-only';
    document.body.append(region);
  }
  region.textContent = '';
  // Only a change of what stands there is read out.
  setTimeout(() => region?.replaceChildren(text), 50);
}
