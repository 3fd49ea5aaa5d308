/*
 * Keeps, in one JSON file for each brand, the ids of the positions whose posts are reviewed before
 * sending. A position that isn't listed is off.
 */
import type { WriteReviewPort } from "@plenvaro/api/routes/workstation/write-review";
import type { JsonFileForm } from "@plenvaro/core";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import type { Brand } from "../../assembly/brand.ts";
import { WRITE_REVIEW_FILE } from "./feature.ts";

const FORM: JsonFileForm<{ version: 1; positions: string[] }> = {
  initial: { version: 1, positions: [] },
  parse(json) {
    // A wrong shape or version is refused as a whole, while single entries that aren't strings are
    // just dropped.
    if (!isRecord(json) || json.version !== 1 || !Array.isArray(json.positions))
      throw new Error("no list of positions");
    return { version: 1, positions: json.positions.filter((id) => typeof id === "string") };
  },
};

export function createWriteReviewSettings(brand: Brand): WriteReviewPort {
  const file = brand.openJsonFile(WRITE_REVIEW_FILE, FORM);
  const get = (position_id: string) => ({
    position_id,
    review_before_send: file.read().positions.includes(position_id),
  });
  return {
    get,
    set(position_id, on) {
      // Taking the id out first keeps it from being listed twice: switching on a in [a, b] gives
      // [b], then [a, b] after sorting.
      const others = file.read().positions.filter((id) => id !== position_id);
      file.write({ version: 1, positions: (on ? [...others, position_id] : others).toSorted() });
      return get(position_id);
    },
  };
}
