import assert from "node:assert/strict";
import { test } from "node:test";
import { systemClock as clock } from "@plenvaro/core";
import { openBlobStore } from "../src/index.ts";

test("the settings choose the place", () => {
  const login = { PLENVARO_BLOB_ACCESS_KEY_ID: "reader", PLENVARO_BLOB_SECRET_ACCESS_KEY: "secret" };
  const bucket = "https://storage.example:9000/brand";
  const cases: [env: NodeJS.ProcessEnv, url: string | undefined, kind: string, display: string][] = [
    [{ PLENVARO_DATA_DIR: "/srv/data" }, undefined, "local", "/srv/data/blobs"],
    [{ PLENVARO_DATA_DIR: "/srv/data", PLENVARO_BLOB_DIR: "/mnt/blobs" }, "", "local", "/mnt/blobs"],
    [{ ...login, PLENVARO_BLOB_DIR: "/mnt", PLENVARO_BLOB_URL: bucket }, undefined, "s3", "storage.example:9000/brand"],
    [login, `${bucket}/a/b/?region=eu-test-1`, "s3", "storage.example:9000/brand/a/b"],
  ];
  for (const [env, url, kind, display] of cases) {
    assert.deepEqual(openBlobStore({ clock, env, url }).describe(), { kind, display, encrypted: false });
  }
});

test("settings that name no place are refused, without repeating a secret", () => {
  const login = { PLENVARO_BLOB_ACCESS_KEY_ID: "reader", PLENVARO_BLOB_SECRET_ACCESS_KEY: "secret" };
  const cases: [env: NodeJS.ProcessEnv, url: string | undefined][] = [
    [{}, undefined],
    [{ PLENVARO_BLOB_ACCESS_KEY_ID: "reader" }, "https://storage.example/brand"],
    [login, "https://reader:secret@storage.example"],
    [login, "ftp://reader:secret@storage.example/brand"],
    [login, "secret"],
  ];
  for (const [env, url] of cases) {
    assert.throws(() => openBlobStore({ clock, env, url }), { code: "invalid_input", message: /^((?!secret).)*$/ });
  }
});
