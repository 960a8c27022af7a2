/** The support chat's place in the frame; it shows nothing while there is no assistant to talk to. */
export function SupportAssistant() {
  return null;
}
