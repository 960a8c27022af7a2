/** Gives each text that is cut for want of room its whole as a tooltip, unless something there has one of its own. */
export function tellCutTexts(): void {
  const told = new WeakSet<Element>();
  document.addEventListener('pointerover', ({ target }) => {
    const text = target instanceof Element && target.closest<HTMLElement>('.truncate');
    if (!text || (!told.has(text) && text.closest('[title]'))) return;
    told.add(text);
    const isCut = text.scrollWidth > text.clientWidth;
    text.title = isCut ? text.textContent : '';
  });
}
