/*
 * Keeps zip packages in memory for two services, one package per workspace in each. Hosting stores
 * snapshots and, apart from them, who has subscribed; stand-by stores a copy together with its
 * status, seats and period. Uploads to both pass packageOf before they are stored, and
 * frame.workspaceOf decides whose data a route touches. Each service returns its map, so the
 * caller sees and can change the same entries as the routes.
 */
import { DAY_MS } from "@plenvaro/contracts/durations";
import type { Context } from "hono";
import { type CloudFrame, Refusal } from "./frame.ts";

export interface Snapshot {
  bytes: Uint8Array<ArrayBuffer>;
  /** "local": the owner's own computer pushed it. */
  source: "instance" | "local";
}

export interface StandbyCopy {
  bytes: Uint8Array<ArrayBuffer>;
  view: { status: "running" | "stopped"; seats: number; period_end: string };
}

/**
 * A fixed 30 days, not a calendar month: from 31 January it runs to 2 March in a common year.
 */
const PERIOD_MS = 30 * DAY_MS;
const ZIP = { "content-type": "application/zip" };

/** Hosted instances and their snapshots, by workspace. */
export function addHosting(frame: CloudFrame) {
  // The latest push wins, whichever source it came from.
  const snapshots = new Map<string, Snapshot>();
  // Kept apart from the snapshots, so ending a subscription leaves the last snapshot readable.
  const subscribed = new Set<string>();
  const path = "/v1/hosted/workspaces/:workspace_id";
  const stateOf = (c: Context) => c.json({ state: subscribed.has(frame.workspaceOf(c)) ? "running" : "none" });
  // Makes one handler per source; the source is fixed by the route, not by the request.
  const store = (source: Snapshot["source"]) => async (c: Context) => {
    const workspace_id = frame.workspaceOf(c);
    // Only a push from the owner's computer needs a subscription, and it is refused before its
    // body is read.
    if (source === "local" && !subscribed.has(workspace_id)) throw new Refusal(409, "conflict", "还没有开通托管");
    snapshots.set(workspace_id, { bytes: await packageOf(c), source });
    return c.body(null, 204);
  };

  frame.app.get("/v1/hosted/snapshot", (c) => {
    const snapshot = snapshots.get(frame.workspaceOf(c));
    // No snapshot is a normal answer here, while the route with the workspace in its path gives
    // 404.
    if (!snapshot) return c.body(null, 204);
    if (snapshot.source === "local") c.header("x-plenvaro-snapshot-source", "local");
    return c.body(snapshot.bytes, 200, ZIP);
  });
  frame.app.put("/v1/hosted/snapshot", store("instance"));
  frame.app.get(path, stateOf);
  frame.app.post(path, (c) => {
    // Subscribing twice changes nothing, as this is a set.
    subscribed.add(frame.workspaceOf(c));
    return stateOf(c);
  });
  frame.app.delete(path, (c) => {
    subscribed.delete(frame.workspaceOf(c));
    return stateOf(c);
  });
  frame.app.put(`${path}/snapshot`, store("local"));
  frame.app.get(`${path}/snapshot`, (c) => {
    const snapshot = snapshots.get(frame.workspaceOf(c));
    if (!snapshot) throw new Refusal(404, "not_found", "还没有快照");
    return c.body(snapshot.bytes, 200, ZIP);
  });
  return snapshots;
}

/** Stand-by copies, by workspace. */
export function addStandby(frame: CloudFrame) {
  const copies = new Map<string, StandbyCopy>();
  const path = "/v1/standby/workspaces/:workspace_id";

  function copyOf(c: Context): StandbyCopy {
    const copy = copies.get(frame.workspaceOf(c));
    if (!copy) throw new Refusal(404, "not_found", "云上没有这个工作区");
    return copy;
  }

  frame.app.get("/v1/standby/price", (c) => {
    frame.workspaceOf(c);
    return c.json({ credits_per_seat: 30, period: "month" });
  });
  frame.app.get(path, (c) => c.json(copyOf(c).view));
  frame.app.post(`${path}/import`, async (c) => {
    const workspace_id = frame.workspaceOf(c);
    const seats = c.req.query("seats") ?? "";
    // Accepts whole numbers from 1 without leading zeros: "12" passes; "0", "05", "2.5" and a
    // missing value don't.
    if (!/^[1-9]\d*$/.test(seats)) throw new Refusal(400, "invalid_input", "席位数不对");
    const bytes = await packageOf(c);
    // Comes after the body is read, with no await between here and the set below, so two imports
    // at once can't both find the place free. A stopped copy is replaced without force.
    if (copies.get(workspace_id)?.view.status === "running" && c.req.query("force") !== "true") {
      throw new Refusal(409, "conflict", "云上已经有一份在跑");
    }
    const period_end = new Date(Date.parse(frame.now()) + PERIOD_MS).toISOString();
    const view = { status: "running", seats: Number(seats), period_end } as const;
    copies.set(workspace_id, { bytes, view });
    return c.json(view);
  });
  frame.app.get(`${path}/export`, (c) => c.body(copyOf(c).bytes, 200, ZIP));
  frame.app.post(`${path}/stop`, (c) => {
    const { view } = copyOf(c);
    // Changes the stored view itself, so later reads show it. The bytes stay and can still be
    // exported.
    view.status = "stopped";
    return c.json(view);
  });
  return copies;
}

async function packageOf(c: Context): Promise<Uint8Array<ArrayBuffer>> {
  const bytes = Buffer.from(await c.req.arrayBuffer());
  // The type must match exactly, without parameters, and the body must begin with "PK", the mark
  // of a zip file. latin1 turns each byte into one character; an empty body fails. The rest of the
  // package isn't examined.
  if (c.req.header("content-type") !== ZIP["content-type"] || bytes.toString("latin1", 0, 2) !== "PK") {
    throw new Refusal(415, "invalid_input", "请求体必须是 zip 包");
  }
  return bytes;
}
