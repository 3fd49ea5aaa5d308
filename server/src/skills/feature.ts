/*
 * Registers skills on two levels: one library for the whole server, and on top of it one
 * `BrandSkills` for each brand. `start` hands callbacks to the people, organizations, memory,
 * secretary and catalog features, and each callback fetches the brand's skills only when it is
 * called. Installing a brand opens the library if nothing has done so yet. Runs, the executor and
 * the routes then work with what `install` returned.
 */
import type { Route } from "@plenvaro/api";
import type { Skills } from "@plenvaro/skills";
import type { Brand } from "../assembly/brand.ts";
import { defineFeature, type Feature } from "../assembly/feature.ts";
import { catalog } from "../catalog/feature.ts";
import { memory } from "../memory/feature.ts";
import { organizations } from "../organizations/feature.ts";
import { people } from "../organizations/people/feature.ts";
import { secretary } from "../secretary/feature.ts";
import type { BrandSkills } from "./brand-skills.ts";

const SIDECAR_DIRECTORY = "skill-sidecars/";

export interface SkillLibrary {
  /** The one registry of all brands, with the shipped skills and the saved layers in it. Loaded at the first call. */
  open(): Promise<Skills>;
}

/** The manuals that agents follow, and what a brand, a position, a role or a person has changed about them. */
export const skills: Feature<BrandSkills, SkillLibrary> = defineFeature<BrandSkills, SkillLibrary>({
  name: "skills",
  // The layers themselves lie in a file that they share with memory.
  files: { [SIDECAR_DIRECTORY]: { of: "shared" } },
  start(server): SkillLibrary {
    const skillsOf = (brand: Brand): Promise<BrandSkills> => brand.use(skills);
    // People are archived and erased by workspace id, so the brand has to be looked up before its
    // skills can be asked for.
    const leaversOf = async (id: string) => (await skillsOf(server.brands.forWorkspace(id))).leavers;
    server.shared(people).skills = {
      archive: async (leaving) => (await leaversOf(leaving.workspace_id)).archive(leaving),
      erase: async (leaving) => (await leaversOf(leaving.workspace_id)).erase(leaving),
      listArchived: async (workspace_id, owner) => (await leaversOf(workspace_id)).listArchived(owner),
    };
    server.shared(organizations).reshape.moveSkillLayers = async (workspace_id, move) =>
      (await skillsOf(server.brands.forWorkspace(workspace_id))).movePosition(move);
    server.shared(memory).linkedSkills = (brand) => ({
      setBody: async (item, text, heading) => (await skillsOf(brand)).linked.setBody(item, text, heading),
      drop: async (item) => (await skillsOf(brand)).linked.drop(item),
    });
    server.shared(secretary).skillsOf = async (brand, person_id) => (await skillsOf(brand)).learnedBy(person_id);
    // The catalog collects from a list of sources, so this one is added to it, while the slots
    // above hold a single provider each and are assigned.
    server.shared(catalog).sources.push(async (brand) => (await skillsOf(brand)).catalogEntries());

    let library: Skills | undefined;
    return {
      async open() {
        const { openLibrary } = await import("./library.ts");
        // Nothing is awaited between the check and the assignment, so two first calls that both
        // waited for the import still share one registry. If opening throws, `library` stays unset
        // and the next call tries again.
        return (library ??= openLibrary(server, SIDECAR_DIRECTORY));
      },
    };
  },
  async install(brand): Promise<BrandSkills> {
    const { createBrandSkills } = await import("./brand-skills.ts");
    return createBrandSkills(brand, await brand.server.shared(skills).open());
  },
  runs: {
    skills: ({ runs }) => runs,
    sections: ({ runs }, run) => runs.sectionsFor(run),
  },
  executors: {
    skill_overlay: {
      spec: { id: "skill_overlay", readback: "local" },
      currentOf: ({ changes }) => changes.facts(),
      // A refusal such as a conflict comes back as a failed result; only unexpected errors are
      // thrown.
      apply: async ({ changes }, change) => changes.apply(change),
    },
  },
  paths: ["/v1/skills"],
  async routes(moduleOf, server): Promise<Route[]> {
    const { skillRoutes } = await import("@plenvaro/api/routes/skills");
    // Both the desk and the catalog are looked up for the actor of the request, so one set of
    // routes serves every brand.
    return skillRoutes(async (actor) => ({
      ...(await moduleOf(actor)).desk,
      catalog: await server.brands.forWorkspace(actor.workspace_id).use(catalog),
    }));
  },
});
