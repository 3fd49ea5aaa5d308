export interface DesignSection {
  requests: readonly DeckDesignRequest[];
}

export interface DeckDesignRequest {
  /** The design duty whose work it is. */
  duty: string;
  title: string;
  status: string;
  created_at: string;
  due_at?: string;
  delivered_at?: string;
}
