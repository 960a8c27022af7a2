const CONTROLS = 'a[href], button, input, select, textarea, [tabindex]:not([tabindex="-1"])';
/** How many earlier elements are remembered: enough for dialogs and menus that were opened from each other. */
const REMEMBERED = 8;

/** A control that works, or a field of a form that is being sent, is enabled again soon. */
const isBusy = (control: Element) =>
  control.matches('[aria-busy=true]') || Boolean(control.closest('form')?.querySelector('[aria-busy=true]'));

function controlsIn(node: Node | null): HTMLElement[] {
  if (!(node instanceof HTMLElement) || !node.isConnected) return [];
  const inside = [...node.querySelectorAll<HTMLElement>(CONTROLS)];
  return [...(node.matches(CONTROLS) ? [node] : []), ...inside].filter((each) => !each.matches(':disabled'));
}

function ancestorsOf(node: Node | null): Node[] {
  const ancestors: Node[] = [];
  for (let each = node; each && each !== document.body; each = each.parentNode) ancestors.push(each);
  return ancestors;
}

/** A lost control's successor: its replacement, else its neighbour, else the nearest control around it. */
function successorOf(control: HTMLElement, changes: readonly MutationRecord[]): HTMLElement | undefined {
  const removal = changes.find(({ removedNodes }) =>
    [...removedNodes].some((node) => node.contains(control)),
  );
  // Popovers and dialogs hand the focus back to their opener.
  if (!removal || removal.target === document.body) return undefined;
  // Another page begins at its top.
  if (removal.target instanceof HTMLElement && removal.target.matches('main')) return removal.target;
  const removed = [...removal.removedNodes].find((node) => node.contains(control)) as HTMLElement;
  const position = [removed, ...removed.querySelectorAll(CONTROLS)]
    .filter((each) => each.matches(CONTROLS))
    .indexOf(control);
  const added = changes
    .filter(({ target }) => target === removal.target)
    .flatMap((each) => [...each.addedNodes]);
  const places = [...added, removal.nextSibling, removal.previousSibling, ...ancestorsOf(removal.target)];
  const controls = places.map(controlsIn).find(({ length }) => length > 0);
  return controls?.[Math.min(position, controls.length - 1)];
}

/**
 * Keeps the keyboard's user in place. A browser drops the focus to the top of the page when its control
 * goes away or is disabled. Here it goes on to the control's successor, and back to one that only was busy.
 */
export function keepFocus(): () => void {
  /** Focused controls, newest last. A lost one is replaced by its successor. */
  let trail: HTMLElement[] = [];
  let isByKeyboard = false;
  let isLost = false;

  const isDialog = (element: Element | null) => element?.matches('[role=dialog], [role=alertdialog]');
  const restore = () => {
    const holder = document.activeElement;
    const control = trail.at(-1);
    if (!isLost || !isByKeyboard || !control || isBusy(control)) return;
    // A dialog takes the focus itself when it loses a control, and lets none out.
    if (holder === document.body || (isDialog(holder) && holder?.contains(control))) control.focus();
  };
  const observer = new MutationObserver((changes) => {
    const newest = trail.at(-1);
    trail = trail.flatMap((control) =>
      control.isConnected ? control : (successorOf(control, changes) ?? []),
    );
    if (newest?.matches(':disabled') && !isBusy(newest) && newest.isConnected) {
      const near = ancestorsOf(newest)
        .map(controlsIn)
        .find(({ length }) => length > 0);
      if (near) trail.push(near[near.length - 1]);
    }
    if (newest && (newest !== trail.at(-1) || newest.matches(':disabled'))) isLost = true;
    // After the dialogs and menus, which hand the focus back in a timer.
    if (isLost) setTimeout(restore);
  });
  const onFocus = ({ target }: FocusEvent) => {
    if (!(target instanceof HTMLElement) || isDialog(target)) return;
    trail = [...trail.filter((each) => each !== target), target].slice(-REMEMBERED);
    isLost = false;
  };
  const onKey = () => {
    isByKeyboard = true;
  };
  const onPointer = () => {
    isByKeyboard = false;
  };

  observer.observe(document.body, {
    childList: true,
    subtree: true,
    attributes: true,
    attributeFilter: ['disabled', 'aria-busy'],
  });
  document.addEventListener('focusin', onFocus);
  document.addEventListener('keydown', onKey, true);
  document.addEventListener('pointerdown', onPointer, true);
  return () => {
    observer.disconnect();
    document.removeEventListener('focusin', onFocus);
    document.removeEventListener('keydown', onKey, true);
    document.removeEventListener('pointerdown', onPointer, true);
  };
}
