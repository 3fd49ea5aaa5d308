/*
 * Wires the registry, the lesson pool and the sidecar store together. The registry and the pool
 * share one id source, and the pool works on the same registry that the caller gets back.
 */
import type { Clock, JsonFileOptions } from "@plenvaro/core";
import { createUlidFactory } from "@plenvaro/kernel";
import { createFileSidecarStore, createMemorySidecarStore, type SidecarStore } from "./documents/sidecar.ts";
import { MemoryLessonPool } from "./lessons/lesson-pool.ts";
import { MemorySkillRegistry } from "./registry/skill-registry.ts";

export interface SkillsOptions extends JsonFileOptions {
  clock: Clock;
  random: () => number;
  /** For the sidecar files. Without it, section ids are remembered only until the process ends. */
  dir?: string;
  policySkills?: readonly string[];
}

export interface Skills {
  registry: MemorySkillRegistry;
  lessons: MemoryLessonPool;
  sidecar: SidecarStore;
  /** For sections and lessons. */
  nextId: () => string;
}

export function createSkills({ clock, random, dir, policySkills, ...fileOptions }: SkillsOptions): Skills {
  const ulidAt = createUlidFactory(random);
  // Reads the clock at each call, so an id carries the time it was made, not the time of the
  // setup.
  const nextId = (): string => ulidAt(clock.now());
  // Tests for undefined, so an empty text still selects the file store.
  const sidecar = dir === undefined ? createMemorySidecarStore() : createFileSidecarStore(dir, fileOptions);
  const registry = new MemorySkillRegistry(sidecar, nextId);
  return { registry, lessons: new MemoryLessonPool({ registry, clock, nextId, policySkills }), sidecar, nextId };
}
