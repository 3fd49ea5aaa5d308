/*
 * Runs the preset service against real session, projection and sandbox services, with only the
 * shell and the logger replaced. Each test builds its own context through `start` and then mounts
 * the service with the configuration it needs. Results are read both from the service's answers
 * and from the events in the session's log, since the log is what the service derives its state
 * from.
 */
import assert from "node:assert/strict";
import { test, type TestContext } from "node:test";
import { format } from "node:util";
import type { Agent, AgentSource } from "@quorvane-ai/kiv-agent";
import SandboxPolicyService from "@quorvane-ai/kiv-sandbox-policy";
import { type Session, SessionId, SessionStore } from "@quorvane-ai/kiv-session";
import SessionProjectionRegistry from "@quorvane-ai/kiv-session-projection";
import { Context } from "@quorvane-ai/trellon";
import PermissionPresetService from "../src/index.ts";

const look = { sandbox: "read-only", approval: "ask" } as const;
const work = { sandbox: "workspace-write", approval: "ask", name: "Work" } as const;
/**
 * "look" and "look too" have equal settings, so only a recorded name can tell them apart.
 */
const presets = { look, "look too": look, work };

interface Harness {
  readonly root: Context;
  readonly session: Session;
  readonly warnings: string[];
  readonly mount: (config?: object) => Promise<PermissionPresetService>;
}

/**
 * Passing undefined for `shell` selects the confining default, while an empty object gives a shell
 * without a sandbox mode. The configuration cases below rely on this difference.
 */
async function start(t: TestContext, shell: object = { sandboxMode: "workspace-write" }): Promise<Harness> {
  const root = new Context();
  t.after(() => root.fiber.dispose());
  const warnings: string[] = [];
  // Formats as a logger would, so that tests compare the finished text instead of the "%s"
  // pattern. All levels go into the same list.
  const record = (message: unknown, ...values: unknown[]): void => void warnings.push(format(message, ...values));
  root.logger = { debug: record, info: record, warn: record, error: record };
  for (const plugin of [SessionStore, SessionProjectionRegistry, SandboxPolicyService]) await root.plugin(plugin);
  root.provide("shell", shell);
  const session = root.sessions.prepare(SessionId("s"));
  await root.sessions.publish(session);
  // Mounting is left to the test because the constructor may throw, which some tests expect.
  const mount = async (config: object = { presets }): Promise<PermissionPresetService> => {
    await root.plugin(PermissionPresetService, config);
    return root.permissionPresets;
  };
  return { root, session, warnings, mount };
}

/**
 * Raises the event on which the service prepares a session. The agent holds nothing but the
 * session, as `prepare` reads no more of it. A refusal rejects the promise.
 */
const begin = (root: Context, session: Session, source: AgentSource): Promise<unknown> =>
  root.serial("agent/created", { agent: { session } as Agent, source });

const written = (session: Session): unknown[] => session.snapshotEvents().map(({ type, data }) => [type, data]);

test("a session has the preset that its settings amount to", async (t) => {
  const { session, mount } = await start(t);
  const service = await mount();
  assert.deepEqual(service.defaultSettings(), { defaultPreset: "work" });
  assert.equal(service.current(session), "work");
  // No preset is recorded yet, so the first match in table order is taken: "look", not "look too".
  session.append("sandbox/mode", { mode: "read-only" });
  assert.equal(service.current(session), "look");
  // The recorded name wins over the table order while its settings still match.
  session.append("permission/preset", { preset: "look too" });
  assert.equal(service.current(session), "look too");
  // Read-only with "never" matches no entry. The name "look too" is still in the log but no longer
  // counts.
  session.append("approval/policy", { policy: "never" });
  assert.equal(service.current(session), "custom");
  assert.equal(service.optionOf("custom").name, "Custom");
  assert.deepEqual(service.optionOf("look"), { value: "look", name: "look" });
  assert.deepEqual(service.optionOf("work"), { value: "work", name: "Work" });
});

test("applying a preset changes only what differs", async (t) => {
  const { session, mount } = await start(t);
  const service = await mount();
  const policies: string[] = [];
  const setApproval = (policy: "ask" | "never"): void => {
    policies.push(policy);
    session.append("approval/policy", { policy });
  };
  // The session amounts to "work" by the defaults alone, so nothing needs to be written.
  service.apply(session, "work", setApproval);
  assert.deepEqual(written(session), []);
  service.apply(session, "look too", setApproval);
  assert.deepEqual(written(session), [
    ["permission/preset", { preset: "look too" }],
    ["sandbox/mode", { mode: "read-only" }],
  ]);
  // Both presets ask for approval, so the callback wasn't called.
  assert.deepEqual(policies, []);
  // "toString" exists on every plain object by inheritance, and only own keys may count as
  // presets. The lookup fails before anything is appended, so the log stays at two events.
  assert.throws(() => service.apply(session, "toString", setApproval), /unknown preset "toString"/);
  assert.equal(session.seq, 2);
});

test("a new session that has chosen nothing begins with the default preset", async (t) => {
  const { root, mount } = await start(t);
  // "strict" is read-only with "never", whereas an untouched session amounts to "work". The result
  // therefore shows whether the default was applied.
  const service = await mount({ presets: { work, strict: { ...look, approval: "never" } }, defaultPreset: "strict" });
  // Only the first case gets the default. A resumed session, a child and a session with a setting
  // of its own each keep what they had.
  const cases: [id: string, source: AgentSource, meta: object, preset: string][] = [
    ["new", "startup", {}, "strict"],
    ["stored", "resume", {}, "work"],
    ["child", "startup", { parentSession: "stored" }, "work"],
    ["chosen", "startup", {}, "work"],
  ];
  for (const [id, source, meta, preset] of cases) {
    const session = root.sessions.prepare(SessionId(id), { meta });
    await root.sessions.publish(session);
    // Choosing the mode that would hold anyway still counts as a choice, although no preset is
    // recorded.
    if (id === "chosen") root.sandboxPolicy.setMode(session, "workspace-write");
    await begin(root, session, source);
    assert.equal(service.current(session), preset, id);
  }
});

test('"auto" is there while somebody vouches for it', async (t) => {
  const { root, session, warnings, mount } = await start(t);
  const service = await mount();
  let changes = 0;
  // Comes before the counting listener, to show that one failure doesn't keep the others from
  // being called.
  root.on("permission-presets/catalog-changed", () => {
    throw new Error("broken");
  });
  root.on("permission-presets/catalog-changed", () => void (changes += 1));
  let refusal: Error | undefined = new Error("no reviewer");
  const admit = (): void => {
    if (refusal) throw refusal;
  };
  const setApproval = (policy: string): void => void session.append("approval/policy", { policy });
  assert.throws(() => service.apply(session, "auto", setApproval), /unknown preset "auto"/);

  const withdraw = service.registerAuto(admit);
  assert.throws(() => service.registerAuto(admit), /^Error: permission: preset "auto" is already registered$/);
  // `admit` is asked before the first append, so a refusal leaves the log empty.
  assert.throws(() => service.apply(session, "auto", setApproval), /no reviewer/);
  assert.equal(session.seq, 0);
  refusal = undefined;
  service.apply(session, "auto", setApproval);
  assert.deepEqual([service.current(session), service.optionOf("auto").name], ["auto", "Auto"]);
  // A session that comes back with "auto" is asked about again: this passes while `refusal` is
  // unset, and the next attempt is rejected.
  await begin(root, session, "resume");
  refusal = new Error("the reviewer has left");
  await assert.rejects(begin(root, session, "resume"), /the reviewer has left/);
  await withdraw();
  // The log still names "auto", but its spec is gone, and workspace-write with "never" matches no
  // entry of the table.
  assert.equal(service.current(session), "custom");
  // One for registering and one for withdrawing. The second registration threw before it announced
  // anything.
  assert.equal(changes, 2);
  // Listener failures are logged from promise callbacks, which have run by the time of the next
  // immediate.
  await new Promise(setImmediate);
  // Both announcements fail with the same text, which the set reduces to one.
  assert.deepEqual(new Set(warnings), new Set(["permission: catalog-changed listener failed: broken"]));
});

test("presets that can't work keep the service from starting", async (t) => {
  // The third case fails because the defaults amount to workspace-write with "ask", which a table
  // holding only "look" lacks.
  const cases: [object, object | undefined, RegExp][] = [
    [{ presets: { custom: look } }, undefined, /"custom" is reserved for the derived not-a-preset state/],
    [{ presets: { auto: look } }, undefined, /"auto" is reserved and cannot name a configured preset/],
    [{ presets: { look } }, undefined, /defaults match no preset; configure defaultPreset explicitly/],
    [{ presets, defaultPreset: "play" }, undefined, /permission: unknown default preset "play"/],
    [{ presets }, {}, /the mounted bash executor does not confine \(no sandboxMode\)/],
  ];
  for (const [config, shell, message] of cases) {
    const { mount } = await start(t, shell);
    await assert.rejects(mount(config), message);
  }
  // The same table works once the default is named explicitly.
  const { mount } = await start(t);
  const service = await mount({ presets: { look }, defaultPreset: "look" });
  assert.deepEqual(service.defaultSettings(), { defaultPreset: "look" });
});
