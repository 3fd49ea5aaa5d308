/*
 * Checks how registered extensions add fields to outgoing requests, against a connected runtime
 * and a test server that records what it receives. An extension is registered either under a field
 * name or as a function that returns several fields, and stays in force until the function
 * returned by `register` is called. The tests read the outcome from the end of the stream and the
 * fields from the recorded bodies, so the order of the calls fixes which recorded request is
 * which.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { QuorvaneLlmApiExtensionRegistry } from "../src/index.ts";
import { connectLlm, failureOf, finishOf, route, says } from "./connected-llm.ts";

test("extensions add members to the request, and hear when it was accepted", async (t) => {
  const { root, server } = await connectLlm(t, {
    answers: [{ status: 500, message: "oops" }],
    otherwise: { text: "ok" },
  });
  await root.plugin(QuorvaneLlmApiExtensionRegistry);
  const accepted: unknown[] = [];
  root.quorvaneLlmApiExtensions.register("kiv_who", { prepare: ({ purpose }) => ({ value: purpose }) });
  const withdraw = root.quorvaneLlmApiExtensions.register((body, { model }) => ({
    fields: { kiv_size: Object.keys(body).length, kiv_model: model },
    // Runs once the request was accepted. The error thrown here must not spoil the answer: the
    // call below still ends in "stop".
    accept: () => {
      accepted.push(model);
      throw new Error("too late to matter");
    },
  }));
  const options = { ...route, purpose: "review", messages: [says("Hi")] };
  assert.equal(await failureOf(root.llm.stream(options)), "SERVER");
  // The first call got the 500, so `accept` has not run.
  assert.deepEqual(accepted, []);
  assert.equal(await failureOf(root.llm.stream(options)), "stop");
  assert.deepEqual(accepted, ["quorvane-1"]);
  // Index 1 is the second call; index 0 is the one that got the 500.
  const { kiv_who, kiv_size, kiv_model } = server.requests[1]?.body ?? {};
  assert.deepEqual([kiv_who, kiv_size, kiv_model], ["review", 5, "quorvane-1"]);

  await withdraw();
  assert.equal(await failureOf(root.llm.stream(options)), "stop");
  assert.equal(server.requests[2]?.body["kiv_size"], undefined);
});

test("an extension can't change the request itself, nor block it with what can't be sent", async (t) => {
  const { root, server } = await connectLlm(t, { otherwise: { text: "ok" } });
  await root.plugin(QuorvaneLlmApiExtensionRegistry);
  const options = { ...route, messages: [says("Hi")] };
  // `1n` can't be written as JSON. Unlike the first two cases, which fail the call, it must not
  // keep the request from finishing.
  const cases: [fields: () => object, outcome: RegExp | undefined][] = [
    [() => ({ model: "other" }), /field "model" collides with the base request/],
    [() => assert.fail("no idea"), /extension preparation failed: no idea/],
    [() => ({ kiv_big: 1n }), undefined],
  ];
  for (const [fields, fault] of cases) {
    // `fields` is called inside the extension, so the error of the second case arises while the
    // request is prepared.
    const withdraw = root.quorvaneLlmApiExtensions.register(() => ({ fields: { ...fields() } }));
    const { reason } = await finishOf(root.llm.stream(options));
    if (fault === undefined) assert.equal(reason.kind, "stop");
    else assert.match(reason.kind === "error" ? reason.failure.message : "", fault);
    // Without this the next case would run with the extension of this one still registered.
    await withdraw();
  }
  // The two refused cases never reached the server; the one request is that of the last case.
  assert.equal(server.requests.length, 1);
});
