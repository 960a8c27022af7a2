/** What is left to set up; nothing while everything is healthy or hidden. */
export function SetupCard() {
  return null;
}
