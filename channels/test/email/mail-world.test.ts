/*
 * Starts a Dovecot server from a child process, kills the child outright and waits until the
 * server and its home directory are gone.
 */
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { connect } from "node:net";
import { test } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import { dovecotMissing } from "../../src/testing/index.ts";

/**
 * The module's URL is resolved here, because code passed with -e has no file of its own to resolve
 * a relative path from.
 */
const KILLED_TEST = `
  const { startDovecot } = await import(${JSON.stringify(import.meta.resolve("../../src/testing/dovecot.ts"))});
  const dovecot = await startDovecot();
  process.send({ port: dovecot.port, home: dovecot.maildirOf("").replace("/mail/Maildir", "") });`;

test(
  "a killed test leaves no IMAP server and no files behind",
  { skip: dovecotMissing, timeout: 60_000 },
  async ({ signal }) => {
    const child = spawn(process.execPath, ["--input-type=module", "-e", KILLED_TEST], {
      stdio: ["ignore", "ignore", "inherit", "ipc"],
    });
    const [{ port, home }] = await once(child, "message", { signal });
    const client = connect(port, "127.0.0.1").on("error", () => {});
    // The server's greeting proves that it was running before the kill.
    await once(client, "data", { signal });
    assert.ok(existsSync(home));

    // The listener is set before the kill, and resume keeps data flowing, without which close
    // might not come.
    const hungUp = new Promise((resolve) => client.resume().on("close", resolve));
    child.kill("SIGKILL");
    await hungUp;
    while (existsSync(home)) await sleep(20, undefined, { signal });
  },
);
