/*
 * Checks the two wrappers that stand between a caller and a port: haltGuarded refuses model calls
 * while the halt is on, and scopedPort looks up the brand's port anew for each call.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { createHalt } from "@plenvaro/kernel";
import { haltGuarded, scopedPort } from "../../src/assembly/http/ports.ts";

test("a guarded gateway calls no model under the halt, and goes on with its bookkeeping", () => {
  class Gateway {
    #calls = 0;
    complete(): number {
      return (this.#calls += 1);
    }
    usage(): number {
      return this.#calls;
    }
  }
  const halt = createHalt();
  const gateway = haltGuarded(new Gateway(), halt);
  // Detached from its object on purpose: #calls can be read on a real Gateway alone, so the guard
  // has to supply the right this.
  const complete = gateway.complete.bind(undefined);
  complete();
  halt.set("all", true);
  assert.throws(complete, { code: "halted", message: "model calls halted", details: { by: "halt", scope: "model" } });
  assert.equal(gateway.usage(), 1);
  halt.set("all", false);
  // 2, not 3: the refused call never reached the counter.
  assert.equal(complete(), 2);
});

test("a scoped port finds the caller's brand at each call", async () => {
  interface Port {
    brand: string;
    where(actor?: { workspace_id: string }): string;
    missing?: () => void;
  }
  const make = async (brand: string): Promise<Port> => ({
    brand,
    where(this: Port) {
      return this.brand;
    },
  });
  // Awaiting the port reads its then. Were that answered with a method like other names, await
  // would take the port for a promise.
  const port = await Promise.resolve(scopedPort(make, () => "startup", { fixed: 1 }));
  assert.deepEqual([await port.where({ workspace_id: "w2" }), await port.where(), port.fixed], ["w2", "startup", 1]);
  assert.ok("missing" in port);
  const missing = Reflect.get(port, "missing") as unknown as () => Promise<void>;
  await assert.rejects(missing, { code: "not_implemented", message: "这个端口上没有 missing" });
});
