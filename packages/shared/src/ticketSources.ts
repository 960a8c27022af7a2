/** Where tickets come from. Whatever must know each of them is keyed by these ids, so a forgotten one doesn't compile. */
export const TICKET_SOURCES = ['jira', 'linear', 'github', 'attio'] as const;
export type TicketSource = (typeof TICKET_SOURCES)[number];

/** Read over the vendor's hosted MCP server. GitHub is read over its own API, as an app registered there. */
export type McpTicketSource = Exclude<TicketSource, 'github'>;
