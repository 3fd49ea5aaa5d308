import { join } from "node:path";
import { openBytes, openJsonFile, sealBytes, type JsonFile, type JsonFileForm } from "@plenvaro/core";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import type { Report } from "../../assembly/server.ts";
import { ROTATION_FILE } from "../files.ts";

/** The latest rotation. It holds no key that can be read without one of the two. */
export interface Rotation {
  version: 1;
  /** "undone": the old key is in force again. */
  state: "begun" | "completed" | "undone";
  /** Opens under the new key. */
  new_key_check: string;
  /**
   * Each of the two keys, sealed with the other. Nobody knows whether the answer arrived, so either key has to do for
   * the next start, which then drops these.
   */
  bridge?: string[];
}

export type Journal = JsonFile<Rotation | null>;

const BINDING = "key rotation";

const FORM: JsonFileForm<Rotation | null> = {
  initial: null,
  parse(json) {
    if (isRecord(json) && json.version === 1 && typeof json.new_key_check === "string") {
      const { state, new_key_check, bridge } = json;
      const keys = Array.isArray(bridge) && { bridge: bridge.map(String) };
      if (state === "begun" || state === "completed" || state === "undone") {
        return { version: 1, state, new_key_check, ...keys };
      }
    }
    throw new Error("not the record of a rotation");
  },
};

export function openJournal(dataDir: string, report: Report): Journal {
  return openJsonFile(join(dataDir, ROTATION_FILE), FORM, { report });
}

export function begunRotation(oldKey: Uint8Array, newKey: Uint8Array): Rotation {
  const new_key_check = sealed(newKey, new Uint8Array());
  return { version: 1, state: "begun", new_key_check, bridge: [sealed(oldKey, newKey), sealed(newKey, oldKey)] };
}

/** Nothing for a key that had no part in the rotation. */
export function otherKeyOf({ bridge = [] }: Rotation, key: Uint8Array): Uint8Array | undefined {
  return bridge.map((text) => opened(key, text)).find(Boolean);
}

export function isNewKey({ new_key_check }: Rotation, key: Uint8Array): boolean {
  return opened(key, new_key_check) !== undefined;
}

function sealed(key: Uint8Array, bytes: Uint8Array): string {
  return sealBytes(key, BINDING, bytes).toString("base64");
}

function opened(key: Uint8Array, text: string): Uint8Array | undefined {
  return openBytes(key, BINDING, Buffer.from(text, "base64"));
}
