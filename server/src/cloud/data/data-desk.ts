/*
 * Lets people buy data themselves, and collects the results of tasks that outlast the request. A
 * task enters the ledger through onTaken as soon as it is taken. If its items come within the
 * wait, they are stored and the entry is removed, otherwise a later run of collectData settles it.
 * Stored results also stand in when the cloud fails to give the items. Collections of one ledger
 * must not overlap, so neither may two runs of collectData.
 */
import { ApiError } from "@plenvaro/api";
import type { DataPort } from "@plenvaro/api/routes/cloud/data";
import { textOf, recordOf } from "@plenvaro/contracts/lenient";
import { sleep } from "@quorvane-ai/kiv-util-values";
import type { Brand } from "../../assembly/brand.ts";
import type { DataResults } from "./data-results.ts";
import type { DataService, OnTaken } from "./data-service.ts";
import { collectPendingTasks, type PendingLedger } from "./pending-tasks.ts";
import { submitAndWait } from "./submit-and-wait.ts";
import { dataTaskPortOf } from "./task-ports.ts";

export interface DataDeskOptions {
  brand: Brand;
  service: DataService;
  ledger: PendingLedger;
  results: DataResults;
  stopping: AbortSignal;
}

const COLLECTOR = { kind: "system", id: "cloud-data" } as const;

/** What people buy themselves. */
export function dataServiceApiPort({ service, ledger, results, stopping }: DataDeskOptions): DataPort {
  const port = dataTaskPortOf(() => service);
  return {
    capabilities: () => service.capabilities(),
    call: (actor, { capability, input, idempotency_key }) =>
      service.call(capability, input, { actor }, idempotency_key),
    async submit(actor, { wait_ms, ...request }) {
      const { capability } = request;
      const { view, estimate, items, next_cursor } = await submitAndWait(
        port,
        request,
        { actor, onTaken: enteringIn(ledger) },
        { inline_wait_ms: wait_ms, sleep: (ms) => sleep(ms, stopping) },
      );
      // Without items the ledger entry stays, and collectData settles the task later.
      if (!items) return { task: view, estimate_credits: estimate };
      // Stored before the entry is removed, so a stop between the two leads to a second collection
      // and not to lost items.
      results.put({ id: view.id, capability, status: view.status, items, next_cursor });
      ledger.remove(view.id);
      return { task: view, estimate_credits: estimate, items, next_cursor };
    },
    task: (_actor, id) => service.task(id),
    async items(_actor, id, cursor) {
      try {
        return await service.items(id, cursor);
      } catch (error) {
        // Results are kept by task id alone, so only a request without a cursor can be served from
        // them. A conflict, or an error that is no ApiError, is passed on even if a copy exists.
        const kept = cursor === undefined ? results.get(id) : undefined;
        if (!kept || !(error instanceof ApiError) || error.code === "conflict") throw error;
        return { items: kept.items, next_cursor: kept.next_cursor };
      }
    },
    cancel: (_actor, id) => service.cancel(id),
  };
}

/**
 * Puts the capability into meta, from where collectData reads it back for the result and its
 * event.
 */
const enteringIn =
  (ledger: PendingLedger): OnTaken =>
  ({ id }, capability) =>
    ledger.add({ task_id: id, meta: { capability } });

/** Fetches the results of their tasks as soon as they are there, and keeps them. Gives the number of new ones. */
export async function collectData({ brand, service, ledger, results }: DataDeskOptions): Promise<number> {
  // Comes first, so that a task found again is already in the ledger when the collection below
  // lists it.
  await service.findLostTasks(enteringIn(ledger));
  const port = dataTaskPortOf(() => service);
  const { collected } = await collectPendingTasks(port, ledger, ({ task_id: id, meta }, outcome) => {
    const { status, view, items, next_cursor } = outcome;
    const capability = textOf(recordOf(meta).capability);
    // A task that is gone or came back empty stores nothing but still gets its event. If a step in
    // here throws, the ledger keeps the entry for the next run.
    if (items.length > 0) results.put({ id, capability, status, items, next_cursor });
    brand.events.append({
      type: "cloud.data_task_collected",
      actor: COLLECTOR,
      payload: { task_id: id, capability, status, items: items.length, credits: view?.credits ?? 0 },
    });
  });
  results.prune();
  return collected.length;
}
