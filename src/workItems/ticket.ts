/** Null where a source can't tell; such an item counts as open. */
export type StatusCategory = 'todo' | 'in_progress' | 'done' | null;

/** A ticket in the one form that every source gives it. Times are epoch milliseconds. */
export interface Ticket {
  /** The source's id, a colon and the vendor's id, which outlives a rename or a move. */
  ref: string;
  /** What a person knows the ticket by. */
  key: string;
  url: string;
  title: string;
  /** The start of the ticket's body, on one line. */
  digest: string;
  status: string;
  status_cat: StatusCategory;
  assignee: { id: string; name: string } | null;
  parent_key: string | null;
  /** 0 when unknown. */
  updated_at: number;
  resolved_at: number | null;
}

export interface ListedTicket extends Ticket {
  source: string;
}
