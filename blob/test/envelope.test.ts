import assert from "node:assert/strict";
import { test } from "node:test";
import { systemClock } from "@plenvaro/core";
import { SqliteDataStore } from "@plenvaro/data";
import { open, seal, type RawCipher } from "../src/index.ts";

const { keyring } = new SqliteDataStore({ dbPath: ":memory:", clock: systemClock, env: {} });

test("a sealed body opens whole, for its subject and under its key", async () => {
  const body = Buffer.from("minutes of the meeting");
  const sealed = await seal(keyring, "anna", "w1/a", body);
  await seal(keyring, "ben", "w1/b", body);
  assert.deepEqual(await open(keyring, "anna", "w1/a", sealed), body);
  const damaged = Buffer.from(sealed);
  damaged.writeUInt8(damaged.readUInt8(sealed.length - 20) ^ 1, sealed.length - 20);
  const failing: RawCipher = {
    seal: () => new Uint8Array(0x10000),
    open: () => Promise.reject(new Error("the data key is missing")),
  };
  assert.deepEqual(
    await Promise.all([
      open(keyring, "anna", "w1/b", sealed),
      open(keyring, "ben", "w1/a", sealed),
      open(keyring, "anna", "w1/a", damaged),
      open(keyring, "anna", "w1/a", body),
      open(failing, "anna", "w1/a", sealed),
      ...[0, 8, 9, 10, 40, 80, sealed.length - 1].map((end) => open(keyring, "anna", "w1/a", sealed.subarray(0, end))),
    ]),
    Array.from({ length: 12 }, () => undefined),
  );
  await assert.rejects(seal(failing, "anna", "w1/a", body), { message: "wrapped object key is too large" });
});
