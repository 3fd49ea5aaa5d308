/*
 * Runs a small service in a real context to check its binding and how it sees the remote call
 * around it. `runInvocation` sets the call, the service reads it through `ctx.invocation`, and
 * `invocationOf` supplies handmade calls that differ in the kind of principal.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { setImmediate } from "node:timers/promises";
import { Context, originalOf } from "@quorvane-ai/trellon";
import { principalOf, type RemoteInvocation, RendixRemoteService, runInvocation } from "../src/index.ts";

class Notes extends RendixRemoteService {
  constructor(ctx: Context) {
    // Key and namespace differ, so that a mix-up of the two would show.
    super(ctx, "notes", { namespace: "note" });
  }

  async caller(): Promise<string | undefined> {
    // The wait lets concurrent calls overlap, so the invocation has to be found again after an
    // asynchronous step.
    await setImmediate();
    return principalOf(this.ctx.invocation)?.kind;
  }
}

declare module "@quorvane-ai/trellon" {
  interface Context {
    notes: Notes;
  }
}

function invocationOf(kind: string): RemoteInvocation {
  const invocation = {
    request: { namespace: "note", method: "caller", peer: { principal: { kind } } },
    signal: new AbortController().signal,
    closed: false,
    close: async () => void (invocation.closed = true),
  };
  return invocation;
}

test("the binding names the service itself, under its own key", async () => {
  const root = new Context();
  await root.plugin(Notes);
  const service = originalOf(root.notes);
  assert.deepEqual({ ...service.rendixRemote }, { service, serviceKey: "notes", namespace: "note" });
  // The deep comparison would also accept a lookalike; this demands the same object.
  assert.equal(service.rendixRemote.service, service);
});

test("a service sees the call it runs in, apart from others and only until the call is closed", async () => {
  const root = new Context();
  const notes = root.plugin(Notes);
  await notes;
  const [viewer, guest, owner] = [invocationOf("viewer"), invocationOf("guest"), invocationOf("owner")];
  const callers = [viewer, guest, owner].map((invocation) => runInvocation(invocation, () => root.notes.caller()));
  // The third call has a principal of kind "owner" and still yields undefined, as does the fourth,
  // made outside any invocation.
  assert.deepEqual(await Promise.all([...callers, root.notes.caller()]), ["viewer", "guest", undefined, undefined]);

  const leftRunning = runInvocation(viewer, () => root.notes.caller());
  // Closes the call while `caller` is still waiting, so its later read finds none.
  await viewer.close();
  assert.equal(await leftRunning, undefined);

  await notes.dispose();
  // The accessor belongs to the root and is still there, so the second binding must not define it
  // again.
  await root.plugin(Notes);
  assert.equal(await runInvocation(guest, () => root.notes.caller()), "guest");
});
