/*
 * Helpers that act through the HTTP routes as a given person: a report is drafted from a prompt
 * and can then be pinned, and a refused request is folded into one string.
 */
import assert from "node:assert/strict";
import type { DraftedReport } from "@plenvaro/api";
import type { ReportSummary } from "@plenvaro/deck/reports";
import { dataOf, type Answer, type Client } from "../../src/testing/index.ts";

export const HOUR = 3_600_000;

export async function draftOf(person: Client, prompt: string) {
  const drafted = await dataOf(person.post<DraftedReport>("/v1/reports/drafts", { prompt }));
  assert.ok(drafted.matched, prompt);
  return drafted;
}

/**
 * Drafts first, because the pin route needs the id of the drafted report.
 */
export async function pinnedBy(person: Client, prompt: string, refresh = "daily"): Promise<ReportSummary> {
  const { report } = await draftOf(person, prompt);
  return dataOf(person.post<ReportSummary>(`/v1/reports/${report.id}/pin`, { position: "site", refresh }));
}

export async function refusalOf(request: Promise<Answer<unknown>>): Promise<string> {
  const { status, error } = await request;
  // Gives, for example, "403 " followed by the error's message, so one assertion covers both.
  return `${status} ${error?.message}`;
}
