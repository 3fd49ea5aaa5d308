/*
 * Shortens the requests that the work tests send, so that a test compares plain ids, titles and
 * views. The helpers that take a client call one route and unwrap the answer with dataOf.
 * refusalOf takes the request itself and keeps the status, for answers that are expected to fail.
 */
import type { CardView, Page } from "@plenvaro/api";
import { dataOf, type Answer, type Client } from "@plenvaro/server/testing";
import type { Matter, MatterView, Todo } from "@plenvaro/work";

export const HOUR_MS = 3_600_000;
export const DAY_MS = 24 * HOUR_MS;

/**
 * Reads the one page that the path asks for and doesn't go on to the next.
 */
export async function itemsOf<Item>(client: Client, path: string): Promise<Item[]> {
  return (await dataOf(client.get<Page<Item>>(path))).items;
}

export async function titlesOf(client: Client, path: string): Promise<string[]> {
  return (await itemsOf<{ title: string }>(client, path)).map(({ title }) => title);
}

export async function openMatter(client: Client, title: string): Promise<string> {
  return (await dataOf(client.post<{ matter: Matter }>("/v1/matters", { title }))).matter.id;
}

export function viewOf(client: Client, matter_id: string): Promise<MatterView> {
  return dataOf(client.get<MatterView>(`/v1/matters/${matter_id}`));
}

/**
 * `rest` is spread last, so a title in it would replace the argument.
 */
export function addTodo(client: Client, title: string, rest: object = {}): Promise<Todo> {
  return dataOf(client.post<Todo>("/v1/todos", { title, ...rest }));
}

export function queueOf(client: Client): Promise<CardView[]> {
  return itemsOf<CardView>(client, "/v1/approvals");
}

/** The status, and the reason in the details if there is one. */
export async function refusalOf(request: Promise<Answer<unknown>>): Promise<[number, string | undefined]> {
  const { status, error } = await request;
  // With no error, or an error without details, the reason is undefined.
  return [status, (error?.details as { reason?: string } | undefined)?.reason];
}
