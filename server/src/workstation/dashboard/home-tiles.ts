/*
 * Keeps each position's choice of home tiles in one JSON file of the brand and computes the chosen
 * ones. Saving checks the right to every chosen tile's source, and computing checks again, so a
 * saved tile that has become unreadable is left out of the answer but stays in the file.
 */
import type { DeskPosition, HomeTiles } from "@plenvaro/api";
import {
  computeTile,
  defaultTilesForRole,
  MAX_TILES_PER_POSITION,
  queryDef,
  TILES,
  tileSpec,
  validateTileSelection,
  type DataSourceId,
  type DeckRange,
  type TileSpec,
} from "@plenvaro/deck/blocks";
import { z } from "zod";
import type { Brand } from "../../assembly/brand.ts";
import { refusingAs } from "./dashboard.ts";
import { queryContextOf } from "./query-context.ts";
import { assertQueryAllowed, mayReadSource } from "./source-rights.ts";

/** Tile ids, by position. */
const Selections = z.record(z.string(), z.array(z.string()));

export function createHomeTiles(brand: Brand, fileName: string) {
  const file = brand.openJsonFile(fileName, { initial: Selections.parse({}), parse: (json) => Selections.parse(json) });
  return {
    async compute(position: DeskPosition, range: DeckRange): Promise<HomeTiles> {
      const { position_id, role_id } = position;
      const available = TILES.filter((tile) => mayReadSource(brand.server, position_id, sourceOf(tile)));
      // Only a position without an entry gets its role's defaults; a saved empty list stays empty.
      const chosen = file.read()[position_id] ?? defaultTilesForRole(role_id);
      // A right may have been taken away since the tiles were chosen.
      const shown = chosen.flatMap((id) => available.find((tile) => tile.id === id) ?? []);
      // Tiles often share a source, so the set asks for each once, and only for tiles that are
      // shown.
      const context = await queryContextOf(brand, position, { sources: [...new Set(shown.map(sourceOf))] });
      return {
        selection: shown.map(({ id }) => id),
        tiles: shown.map((tile) => computeTile(tile, context, range)),
        available,
        max: MAX_TILES_PER_POSITION,
      };
    },

    select({ position_id }: DeskPosition, ids: readonly string[]): string[] {
      const selection = refusingAs("invalid_input", () => validateTileSelection(ids));
      // All are checked before the write, so one forbidden tile leaves the former selection whole.
      for (const id of selection) assertQueryAllowed(brand.server, position_id, sourceOf(tileSpec(id)));
      // The write replaces the whole record, so the other positions' entries are read afresh and
      // carried over.
      file.write({ ...file.read(), [position_id]: selection });
      return selection;
    },
  };
}

function sourceOf({ query }: TileSpec): DataSourceId {
  return queryDef(query).source;
}
