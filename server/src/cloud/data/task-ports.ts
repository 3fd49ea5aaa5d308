/*
 * Narrows the data service to three ports: for tasks in general, for leads and for the e-mail
 * addresses of channels. Each port holds a function that gives the service and calls it at each
 * request, so a port can be built before the service is there. Items are read through one shared
 * loop that follows the cursors, up to a number of pages that the port sets.
 */
import { ApiError } from "@plenvaro/api";
import type { DataTaskView, ItemsPage } from "@plenvaro/api/routes/cloud/data";
import { YOUTUBE_CHANNEL_EMAIL_CAPABILITY } from "@plenvaro/contracts/cloud";
import type { DataScope, DataService, TaskRequest } from "./data-service.ts";

export const DATA_ITEMS_MAX_PAGES = 50;
const CHANNEL_EMAIL_MAX_PAGES = 5;

/** The tasks of a brand at the cloud, as the features that buy data see them. */
export interface DataTaskPort {
  submit(request: TaskRequest, scope?: DataScope): Promise<DataTaskView>;
  task(id: string): Promise<DataTaskView>;
  /** All pages. With a `next_cursor` the result was cut there, and the rest can still be fetched. */
  items(id: string): Promise<ItemsPage>;
}

export interface LeadDataPort extends Pick<DataTaskPort, "task" | "items"> {
  estimate(capability: string, input: TaskRequest["input"], max_items?: number): Promise<number | undefined>;
  submit(
    capability: string,
    input: TaskRequest["input"],
    max_items: number,
    scope: DataScope,
    idempotency_key: string,
  ): Promise<DataTaskView>;
}

export interface ChannelEmailPort extends Pick<DataTaskPort, "task" | "items"> {
  /** A cloud without such tasks answers at once. */
  submit(
    channels: readonly string[],
    scope: DataScope,
    idempotency_key: string,
  ): Promise<{ task: DataTaskView } | { result: unknown[] }>;
}

export function dataTaskPortOf(service: () => DataService): DataTaskPort {
  return {
    submit: (request, scope) => service().submit(request, scope),
    task: (id) => service().task(id),
    items: (id) => allItems(service(), id, DATA_ITEMS_MAX_PAGES),
  };
}

export function leadDataPortOf(service: () => DataService): LeadDataPort {
  return {
    ...dataTaskPortOf(service),
    estimate: (capability, input, max_items) => service().estimate(capability, input, max_items),
    submit: (capability, input, max_items, scope, idempotency_key) =>
      service().submit({ capability, input, max_items, idempotency_key }, scope),
  };
}

export function channelEmailPortOf(service: () => DataService): ChannelEmailPort {
  const capability = YOUTUBE_CHANNEL_EMAIL_CAPABILITY;
  return {
    async submit(channels, scope, idempotency_key) {
      const input = { channels: [...channels] };
      try {
        // One item per channel is the most that is asked for: three channels give a `max_items` of
        // 3.
        const request = { capability, input, max_items: channels.length, idempotency_key };
        // The `await` has to stay inside the `try`. Without it, a rejected submission would go
        // past the `catch` and the direct call below would not be made.
        return { task: await service().submit(request, scope) };
      } catch (error) {
        // Just `not_found` leads to the direct call, which gives items at once and no task to
        // follow. Other errors, such as `budget_exhausted`, go to the caller.
        if (!(error instanceof ApiError && error.code === "not_found")) throw error;
        return { result: (await service().call(capability, input, scope)).items };
      }
    },
    task: (id) => service().task(id),
    items: (id) => allItems(service(), id, CHANNEL_EMAIL_MAX_PAGES),
  };
}

async function allItems(service: DataService, id: string, mostPages: number): Promise<ItemsPage> {
  const items: unknown[] = [];
  let next_cursor: string | undefined;
  for (let pages = 0; pages < mostPages; pages++) {
    const page = await service.items(id, next_cursor);
    for (const item of page.items) items.push(item);
    ({ next_cursor } = page);
    // The cursor decides what the last page is, not the number of items: an empty page with a
    // cursor is followed by another request.
    if (next_cursor === undefined) return { items };
  }
  // The cap was reached with pages left. After 5 pages, `next_cursor` is the one that fetches the
  // sixth.
  return { items, next_cursor };
}
