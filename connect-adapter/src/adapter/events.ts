/*
 * Declares the three kinds of event that the adapter reports, and their sink.
 */
import type { JsonObject } from "@plenvaro/contracts";

export interface AdapterEvent {
  type: "connect.tokens_revoked" | "connect.proxy_denied" | "connect.execute_failed";
  at: string;
  assignment_id?: string;
  payload: JsonObject;
}

export interface AdapterEventSink {
  emit(event: AdapterEvent): void;
}
