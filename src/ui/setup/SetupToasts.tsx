/** Asks for the accessibility permission; silent until the nudges decide when a person is asked. */
export function AccessibilityToast(_props: { suspended: boolean }) {
  return null;
}

/** Shows what is left to set up; silent until there are set-up items. */
export function SetupToasts(_props: { suspended: boolean }) {
  return null;
}
