/*
 * Takes readings of backups and brand moves on real servers, each as a ratio that is worked out
 * here and not by a race of floor and work. One server's data directory gets a store of about 200
 * MB, and its backup is timed against the bare work, then watched through health requests. The
 * third reading moves brands of two sizes between two computers and compares the peak memory of
 * the server processes.
 */
import { createHash, randomBytes } from "node:crypto";
import { createReadStream, createWriteStream, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { pipeline } from "node:stream/promises";
import { setTimeout as pause } from "node:timers/promises";
import { createDeflateRaw } from "node:zlib";
import type { BrandExportResult, BrandMoveJob, BrandMoveSize } from "@plenvaro/api";
import { LocalBlobStore } from "@plenvaro/blob";
import { systemClock } from "@plenvaro/core";
import { Computer, dataOf, until, type Client, type Scope } from "@plenvaro/server/testing";
import type { Measure } from "../measure.ts";

const MB = 2 ** 20;
/**
 * A faster idle answer counts as 10 ms, so noise in tiny times can't inflate the ratio. With a
 * limit of 10, answers of up to 100 ms then pass.
 */
const LEAST_IDLE_MS = 10;

export const measures: Measure[] = [
  reading("a backup of 200 MB, against copying, hashing and deflating the store", 2, async (scope) => {
    const { store, home, backUp } = await serverWith200Megabytes(scope);
    const floor = () => timeOf(() => copyAndDeflate(store, home));
    // The floor runs before and after the backup, and their mean is used, which evens out a
    // machine that slows or speeds up meanwhile.
    const [before, work, after] = [await floor(), await timeOf(backUp), await floor()];
    return work / ((before + after) / 2);
  }),
  reading("the slowest health answer during that backup, against an idle server's", 10, async (scope) => {
    const { owner, backUp } = await serverWith200Megabytes(scope);
    // The first half second of answers is thrown away, so that a cold server doesn't raise the
    // idle figure.
    await slowestHealthAnswer(owner, pause(500));
    const idle = await slowestHealthAnswer(owner, pause(2_000));
    return (await slowestHealthAnswer(owner, backUp())) / Math.max(idle, LEAST_IDLE_MS);
  }),
  reading("peak memory moving a brand with 1 GB of media, against one with 10 MB", 1.5, async (scope) => {
    const small = await peakOfMove(scope, 10);
    return (await peakOfMove(scope, 1_024)) / small;
  }),
];

function reading(name: string, limit: number, read: (scope: Scope) => Promise<number>): Measure {
  const ratio = async (): Promise<number> => {
    await using started = new AsyncDisposableStack();
    // The await matters: without it the stack would be disposed, and the servers ended, while the
    // reading still ran.
    return await read({ after: (end) => started.defer(end as () => Promise<void>) });
  };
  return { name, limit, prepare: () => ({ ratio }) };
}

async function serverWith200Megabytes(scope: Scope) {
  const computer = new Computer(scope);
  const owner = await (await computer.serve()).signIn();
  const store = join(computer.dataDir, "bulk.sqlite");
  using db = new DatabaseSync(store);
  // 51,200 rows of 4,000 bytes make 204.8 MB. Half of each row is random and half is zeros, so
  // deflating has both hard and easy bytes to deal with.
  db.exec(`CREATE TABLE bulk AS WITH RECURSIVE rows (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM rows WHERE n < 51200)
           SELECT randomblob(2000) || zeroblob(2000) AS body FROM rows`);
  return { owner, store, home: computer.home, backUp: () => dataOf(owner.post("/v1/backup/export", { keep: 1 })) };
}

async function copyAndDeflate(store: string, directory: string): Promise<void> {
  const copy = join(directory, "copy.sqlite");
  {
    using db = new DatabaseSync(store, { readOnly: true });
    // VACUUM INTO refuses a target that already has content, which is why the copy is removed at
    // the end: the floor runs twice in one home.
    db.prepare("VACUUM INTO ?").run(copy);
  }
  const hash = createHash("sha256");
  // The listener starts the stream, but no chunk flows before the pipeline is attached in the same
  // turn. Hash and deflate thus share one read of the file.
  const source = createReadStream(copy, { highWaterMark: MB }).on("data", (chunk) => hash.update(chunk));
  await pipeline(source, createDeflateRaw(), createWriteStream(`${copy}.z`, { flush: true }));
  rmSync(copy);
}

/**
 * Asks again and again, 10 ms apart, until the given work has settled, and keeps the longest
 * answer. At least one request is made, even if the work is already over.
 */
async function slowestHealthAnswer(client: Client, during: Promise<unknown>): Promise<number> {
  const seen = { isOver: false, slowest: 0 };
  const over = during.finally(() => (seen.isOver = true));
  while (!seen.isOver) {
    seen.slowest = Math.max(seen.slowest, await timeOf(() => dataOf(client.get("/v1/health"))));
    await pause(10);
  }
  await over;
  return seen.slowest;
}

/** The most that any of three servers held: the one that exports, the one that imports, and that one's next start. */
async function peakOfMove(scope: Scope, megabytes: number): Promise<number> {
  const [here, there] = [new Computer(scope), new Computer(scope)];
  const [source, target] = [await here.serve(), await there.serve()];
  const [exporter, importer] = [await source.signIn(), await target.signIn()];
  const { workspace_id } = await dataOf(exporter.get<BrandMoveSize>("/v1/brand-move/size"));
  const blobs = new LocalBlobStore({ directory: join(here.dataDir, "blobs"), clock: systemClock });
  const picture = randomBytes(2 * MB);
  // Two megabytes each: 1,024 MB become 512 pictures and 10 MB become 5. They are put straight
  // into the blob directory, without an upload through the server.
  for (let n = 0; n < megabytes / 2; n++) await blobs.put(`${workspace_id}/picture-${n}`, picture);

  const { files } = (await resultOf(exporter, "export", {})) as BrandExportResult;
  await resultOf(importer, "import", { files });
  // The importer's peak must be read before it is stopped, since its entry under /proc goes with
  // the process.
  const peaks = [await peakOf(exporter), await peakOf(importer)];
  await target.process.kill("SIGTERM");
  return Math.max(...peaks, await peakOf(await (await there.serve()).signIn()));
}

/**
 * Starts a job and asks for it every 200 ms until it has a result. An error that the job reports
 * is thrown.
 */
async function resultOf(owner: Client, action: string, body: object): Promise<BrandMoveJob["result"]> {
  const { id } = await dataOf(owner.post<BrandMoveJob>(`/v1/brand-move/${action}`, body));
  return until(async () => {
    await pause(200);
    const { error, result } = await dataOf(owner.get<BrandMoveJob>(`/v1/brand-move/jobs/${id}`));
    if (error) throw new Error(error);
    return result;
  });
}

async function peakOf(owner: Client): Promise<number> {
  const [, pid] = /"pid":(\d+)/.exec(JSON.stringify(await dataOf(owner.get("/v1/health")))) ?? [];
  // VmHWM is the peak resident size that Linux keeps for a process, in kB. The unit cancels out in
  // the ratio.
  return Number(/VmHWM:\s*(\d+)/.exec(readFileSync(`/proc/${pid}/status`, "utf8"))?.[1]);
}

async function timeOf(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}
