export interface AmazonAttachment {
  filename: string;
  content_type: string;
  size_bytes?: number;
}

export interface AmazonDraft {
  to_address: string;
  subject: string;
  body_text: string;
  body_html?: string;
  attachments?: readonly AmazonAttachment[];
  is_reply_to_buyer_thread: boolean;
}

export interface AmazonViolation {
  code: string;
  /** For people, and for the agent that writes anew. */
  detail: string;
  /** The piece of the draft that breaks the rule. */
  evidence?: string;
}

/** What a check answers for each of its rules: something empty where the draft keeps to it. */
export type Finding = AmazonViolation | "" | false | undefined;
