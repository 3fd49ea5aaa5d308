import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { type JsonFile, type JsonFileOptions, openJsonFile } from "@plenvaro/core";
import { encodeFileName, isRecord } from "@quorvane-ai/kiv-util-values";
import { SkillError } from "../skill-error.ts";

/** Every section id that a skill has had in any layer, with what the section last looked like. */
export interface SkillSidecar {
  skill: string;
  sections: SidecarEntry[];
}

export interface SidecarEntry {
  id: string;
  heading: string;
  body_hash: string;
}

export interface SidecarStore {
  read(skill: string): SkillSidecar | undefined;
  write(sidecar: SkillSidecar): void;
}

export function isSidecar(value: unknown): value is SkillSidecar {
  const isEntry = (entry: unknown): boolean =>
    isRecord(entry) && [entry.id, entry.heading, entry.body_hash].every((member) => typeof member === "string");
  if (!isRecord(value) || typeof value.skill !== "string") return false;
  return Array.isArray(value.sections) && value.sections.every(isEntry);
}

export function createMemorySidecarStore(): SidecarStore {
  const bySkill = new Map<string, SkillSidecar>();
  return {
    read: (skill) => structuredClone(bySkill.get(skill)),
    write: (sidecar) => void bySkill.set(sidecar.skill, structuredClone(sidecar)),
  };
}

/** A file for each skill, which is read once. A damaged one is set aside: no run must fail for want of old ids. */
export function createFileSidecarStore(dir: string, options: JsonFileOptions): SidecarStore {
  mkdirSync(dir, { recursive: true, mode: 0o700 });
  const files = new Map<string, JsonFile<SkillSidecar | undefined>>();

  function open(skill: string): JsonFile<SkillSidecar | undefined> {
    const path = join(dir, `${encodeFileName(skill)}.json`);
    function parse(json: unknown): SkillSidecar {
      if (!isSidecar(json)) throw new SkillError("invalid_input", `sidecar 文件格式非法：${path}`);
      return json;
    }
    const file = openJsonFile<SkillSidecar | undefined>(path, { initial: undefined, parse }, options);
    files.set(skill, file);
    return file;
  }

  const fileOf = (skill: string) => files.get(skill) ?? open(skill);
  return {
    read: (skill) => structuredClone(fileOf(skill).read()),
    write: (sidecar) => fileOf(sidecar.skill).write(structuredClone(sidecar)),
  };
}
