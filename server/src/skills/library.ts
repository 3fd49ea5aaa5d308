/*
 * Builds the server's skill library: it creates the registry, seeds the bundled skills, and ties
 * the upper layers to a JSON file that memory uses too. In "memory" mode it gets no sidecar
 * directory.
 */
import { MEMORY_LAYERS_FORM } from "@plenvaro/knowledge";
import { createSkills, keepLayersIn, seedBundledSkills, type Skills } from "@plenvaro/skills";
import type { Server } from "../assembly/server.ts";
import { MEMORY_LAYERS_FILE } from "../memory/feature.ts";

export function openLibrary(server: Server, sidecarDirectory: string): Skills {
  const { clock, report } = server;
  const dir = server.mode === "memory" ? undefined : server.pathOf(sidecarDirectory);
  const library = createSkills({ clock, random: Math.random, dir, report });
  seedBundledSkills(library.registry);

  const file = server.openJsonFile(MEMORY_LAYERS_FILE, MEMORY_LAYERS_FORM);
  const { unreadable } = keepLayersIn(
    {
      read: () => file.read().layers,
      // The file is read again at each write, so that what else it holds is carried over.
      write: (layers) => file.write({ ...file.read(), saved_at: clock.now(), layers }),
    },
    library.registry,
  );
  if (unreadable > 0)
    report(`${MEMORY_LAYERS_FILE} has skill layers that take no effect`, `${unreadable} can't be read`);
  return library;
}
