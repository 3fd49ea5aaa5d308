/*
 * Exercises how an agent's working directory is changed, refused, queued and recovered, against a
 * real directory tree. The tests start an agent of their own, move it through the service, and
 * compare the paths it returns with the events in the session and the messages injected into the
 * agent. Listeners on "working-directory/access" hold back, refuse or replace single moves. The
 * temporary directories gather in one shared list and are removed after the last test.
 */
import assert from "node:assert/strict";
import { mkdir, mkdtemp, realpath, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, test } from "node:test";
import type { Agent } from "@quorvane-ai/kiv-agent";
import LocalFileSystem from "@quorvane-ai/kiv-fs-local";
import { SessionId, SessionStore } from "@quorvane-ai/kiv-session";
import SessionProjectionRegistry from "@quorvane-ai/kiv-session-projection";
import { Context } from "@quorvane-ai/trellon";
import { WorkingDirectoryService } from "../src/index.ts";

const roots: string[] = [];
after(() => Promise.all(roots.map((root) => rm(root, { recursive: true, force: true }))));

interface Workplace {
  readonly service: WorkingDirectoryService;
  readonly root: Context;
  readonly agent: Agent;
  /** The real path of "work", which holds the directories "a" and "a/b" and the file "file". */
  readonly work: string;
  /** What the agent was told. */
  readonly told: string[];
  endAgent(): Promise<void>;
}

async function startAgent(): Promise<Workplace> {
  // The system's temporary directory may itself lie behind a link, as on macOS. The expected paths
  // are built from this one and compared as strings, so it has to be the real path.
  const directory = await realpath(await mkdtemp(join(tmpdir(), "kiv-working-directory-")));
  roots.push(directory);
  const work = join(directory, "work");
  await mkdir(join(work, "a", "b"), { recursive: true });
  await writeFile(join(work, "file"), "");

  const root = new Context();
  await root.plugin(SessionStore);
  await root.plugin(SessionProjectionRegistry);
  await root.plugin(LocalFileSystem);
  await root.plugin(WorkingDirectoryService);
  // This is where the agent starts, and where `ensure` takes it back to in the last test.
  const session = root.sessions.prepare(SessionId("s"), { meta: { cwd: work } });
  await root.sessions.publish(session);
  const told: string[] = [];
  // The agent gets a plugin of its own, so that endAgent can dispose of its context while the root
  // and the service go on.
  const plugin = root.plugin({ name: "agent", apply: () => undefined });
  await plugin;
  const agent = {
    id: session.id,
    session,
    ctx: plugin.ctx,
    // A block that isn't text is noted by its type, so that it shows up in the comparison instead
    // of vanishing.
    inject: ({ content, source }: Parameters<Agent["inject"]>[0]) => {
      assert.equal(source?.kind, "working-directory");
      told.push(...content.map((block) => (block.type === "text" ? String(block.text) : block.type)));
    },
  } as unknown as Agent;
  return { service: root.workingDirectory, root, agent, work, told, endAgent: () => plugin.dispose() };
}

/**
 * Takes the data of whatever events the session holds, so an empty list proves that nothing at all
 * was recorded.
 */
function changesOf({ agent }: Workplace): unknown[] {
  return agent.session.snapshotEvents().map((event) => event.data);
}

test("moves run in order, each from where the one before has led, and the agent is told", async () => {
  const place = await startAgent();
  const { service, agent, work, told } = place;
  assert.equal(service.get(agent.session), work);
  // All three are asked for before any has settled. "b" exists only below "a", so the second
  // succeeds only if it starts from where the first led. The third names the place already
  // reached: it returns that path, but adds neither an event nor a message.
  const [a, b, again] = await Promise.all([
    service.set(agent, "a"),
    service.set(agent, "b"),
    service.set(agent, join(work, "a", "b")),
  ]);
  assert.deepEqual([a, b, again], [join(work, "a"), join(work, "a", "b"), join(work, "a", "b")]);
  assert.deepEqual(changesOf(place), [{ cwd: a }, { cwd: b }]);
  assert.equal(service.get(agent.session), b);
  assert.deepEqual(told, [
    `The working directory changed from "${work}" to "${a}".`,
    `The working directory changed from "${a}" to "${b}".`,
  ]);
});

test("a move that fails leaves the agent where it is", async () => {
  const place = await startAgent();
  const { service, agent, root } = place;
  await assert.rejects(service.set(agent, ""), { code: "WORKING_DIRECTORY_INVALID" });
  // One path is missing, one is no directory, and one leads through a file. They share one error,
  // which quotes the path as it was given.
  for (const path of ["missing", "file", "file/below"]) {
    const message = `working-directory: directory does not exist: "${path}"`;
    await assert.rejects(service.set(agent, path), { code: "WORKING_DIRECTORY_NOT_FOUND", message });
  }
  // A listener that doesn't call `next` takes the place of the move. Its error or its value
  // reaches the caller of `set`, and no change is recorded, as the empty list at the end shows.
  const stop = root.on("working-directory/access", async ({ path }, next) => {
    if (path === "a") throw new Error("not there");
    return path === "a/b" ? "stay" : next();
  });
  await assert.rejects(service.set(agent, "a"), /not there/);
  assert.equal(await service.set(agent, "a/b"), "stay");
  await stop();
  // The listener is gone by now, so the rejection below comes from the ended agent and not from
  // "not there".
  await place.endAgent();
  await assert.rejects(service.set(agent, "a"), { code: "INACTIVE_EFFECT" });
  assert.deepEqual(changesOf(place), []);
});

test("who gives up waiting changes nothing, and those behind still wait for the move before", async () => {
  const place = await startAgent();
  const { service, agent, root, work } = place;
  // Keeps the first move unfinished, so that the second is still waiting in line when its signal
  // aborts.
  const gate = Promise.withResolvers<void>();
  root.on("working-directory/access", async ({ path }, next) => {
    if (path === "a") await gate.promise;
    return next();
  });
  const control = new AbortController();
  const first = service.set(agent, "a");
  const second = service.set(agent, "a/b", control.signal);
  const third = service.set(agent, "b");
  control.abort(new Error("changed my mind"));
  // The gate is still closed here. If giving up had to wait for the first move, the test would
  // hang on this line.
  await assert.rejects(second, /changed my mind/);
  gate.resolve();
  // "b" leads to "a/b" only if the third move waited for the first, although the one between them
  // had given up.
  assert.deepEqual([await first, await third], [join(work, "a"), join(work, "a", "b")]);
  assert.equal(changesOf(place).length, 2);
});

test("an agent whose directory is gone goes back to where its session began", async () => {
  const place = await startAgent();
  const { service, agent, work, told } = place;
  const gone = await service.set(agent, "a");
  assert.equal(await service.ensure(agent), gone);
  await rm(gone, { recursive: true });
  assert.equal(await service.ensure(agent), work);
  assert.equal(service.get(agent.session), work);
  assert.equal(told.at(-1), `The working directory "${gone}" is unavailable. The working directory is now "${work}".`);

  await mkdir(gone);
  await service.set(agent, "a");
  await rm(gone, { recursive: true });
  // The link points to itself, so resolving it fails with a loop and not with a missing entry.
  await symlink("a", gone);
  assert.equal(await service.ensure(agent), work, "a circle of links is no directory either");
});
