/** By this name the system knows the agent, and finds its property list in the program's bundle. */
export const LAUNCH_AGENT = 'com.quillmere.workmosaic.agent';
export const LAUNCH_AGENT_LIST = `${LAUNCH_AGENT}.plist`;
