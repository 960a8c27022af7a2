const DOUBLE_CLICK_MS = 500;
const DOUBLE_CLICK_PX = 4;
const CONTROLS = 'a, button, input, select, textarea, label, [role]';
const PARTS_OF_A_PRESS = ['mousedown', 'pointerup', 'mouseup', 'click', 'dblclick'] as const;

/**
 * The second press of a double click is meant for what the first one hit. It would close the dialog that has opened
 * under the mouse by then, or remove the next entry of a list, which has moved there.
 */
export function dropStrayPresses(): () => void {
  let first: { hit: Element; atMs: number; x: number; y: number } | undefined;
  let isStray = false;

  const onPress = (event: PointerEvent) => {
    const { target, timeStamp: atMs, clientX: x, clientY: y } = event;
    // A script's presses are all meant.
    if (!event.isTrusted || !(target instanceof Element)) return;
    const hit = target.closest(CONTROLS) ?? target;
    const isSecond =
      first !== undefined &&
      atMs - first.atMs < DOUBLE_CLICK_MS &&
      Math.hypot(x - first.x, y - first.y) <= DOUBLE_CLICK_PX;
    isStray = isSecond && hit !== first?.hit;
    if (isStray) event.stopPropagation();
    else first = { hit, atMs, x, y };
  };
  const onPart = (event: MouseEvent) => {
    // A click without a count comes from the keyboard.
    if (!isStray || !event.isTrusted || (event.type === 'click' && event.detail === 0)) return;
    event.preventDefault();
    event.stopPropagation();
  };

  window.addEventListener('pointerdown', onPress, true);
  for (const part of PARTS_OF_A_PRESS) window.addEventListener(part, onPart, true);
  return () => {
    window.removeEventListener('pointerdown', onPress, true);
    for (const part of PARTS_OF_A_PRESS) window.removeEventListener(part, onPart, true);
  };
}
