/** Where the build puts the server and the bridge, below the program's own folder. */
export const BUNDLE_FOLDER = 'dist-mcp';
export const SERVER_BUNDLE = 'workmosaic-mcp.mjs';
export const DEVELOPMENT_BRIDGE_FOLDER = 'native/mcp-bridge/build/Release';

/**
 * The bridge's exit code for its launcher on Windows; no other end has it. It never changes, since a launcher that has
 * outlived an update starts the new bridge.
 */
export const ENDED_BY_ITSELF = 100;

/** A launcher that starts the bridge's script without needing a search path. */
export const bridgeProgram = (os: string) => (os === 'win32' ? 'workmosaic-mcp.cmd' : 'workmosaic-mcp');
