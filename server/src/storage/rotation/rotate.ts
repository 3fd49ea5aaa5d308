import { ApiError } from "@plenvaro/api";
import type { RotationPort } from "@plenvaro/api/routes/upkeep/owner";
import type { Server } from "../../assembly/server.ts";
import { replaceMadeKey } from "../../program/keys.ts";
import { invalidKey, parseSecretsKey } from "../../secrets/secrets-key.ts";
import { begunRotation, openJournal } from "./journal.ts";
import { hexOf, resealFile, storePathsIn, type KeyChange } from "./reseal.ts";

export function createRotation(server: Server): RotationPort {
  return {
    hasKey: () => server.atRest.key !== undefined,
    rotate({ workspace_id, person_id }, new_key) {
      const [from, to] = [server.atRest.key, parseSecretsKey(new_key)];
      if (!from || !to) throw invalidKey();
      if (hexOf(from) === hexOf(to)) throw new ApiError("invalid_input", "新密钥和现在用的是同一把");
      const result = rotate(server, { from, to });
      try {
        const actor = { kind: "person", id: person_id } as const;
        const { events } = server.brands.forWorkspace(workspace_id);
        events.append({ type: "secrets.key_rotated", actor, payload: { rotated: result.rotated } });
      } catch (error) {
        // An error in place of the answer would have the caller throw away the key that is now in force.
        server.report("logging the rotation of the key", error);
      }
      return result;
    },
  };
}

/**
 * Nothing is awaited, so no request sees some stores under one key and some under the other. A failure takes back
 * what was done. After a kill the next start does that, or finishes the work (`settle.ts`).
 */
function rotate(server: Server, { from, to }: KeyChange): { rotated: number; at: string } {
  const { directory, secrets, atRest, report } = server;
  const journal = openJournal(directory, report);
  const earlier = journal.read();
  const rotation = begunRotation(from, to);
  const undoSteps: (() => unknown)[] = [];
  const change = <Result>(step: (keys: KeyChange) => Result): Result => {
    const result = step({ from, to });
    undoSteps.unshift(() => step({ from: to, to: from }));
    return result;
  };

  journal.write(rotation);
  try {
    const result = change((keys) => secrets.rotate(hexOf(keys.to)));
    for (const path of storePathsIn(directory, server.features)) {
      const open = atRest.openStores.get(path);
      change((keys) => (open ? open.rekey(keys.to) : resealFile(path, keys)));
    }
    change((keys) => replaceMadeKey(directory, keys, { report }));
    journal.write({ ...rotation, state: "completed" });
    atRest.key = to;
    return result;
  } catch (error) {
    try {
      for (const undo of undoSteps) undo();
      journal.write(earlier ?? { version: 1, state: "undone", new_key_check: rotation.new_key_check });
    } catch (failure) {
      report("taking back a rotation that failed: restart with the old key", failure);
    }
    throw error;
  }
}
