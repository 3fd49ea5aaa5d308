/** What the fixed rules read in a customer's message, before any model is asked. */
export interface MessageClassification {
  intent: string;
  is_customer_service: boolean;
  confidence: number;
  reason: string;
  urgency: Urgency;
  entities: MessageEntities;
}

export type Urgency = "high" | "normal" | "low";

export interface MessageEntities {
  /** Words of the vertical's risk list. */
  risk_terms: string[];
  order_ref?: string;
  amount?: { value: number; currency?: string };
  deadline?: string;
  commitment?: string;
}
