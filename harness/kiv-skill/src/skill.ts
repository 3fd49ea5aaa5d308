import type { ScopeKey } from "@quorvane-ai/kiv-scope";

/** The lower rank wins. What ships with the harness gives way to what a project or a person has written. */
export const BUNDLED_SKILL_RANK = 1000;

const SKILL_NAME = /^[a-z0-9]+(?:-[a-z0-9]+)*$/;
const MAX_NAME_LENGTH = 64;

export interface SkillInvocation {
  /** The model may load the skill through the skill tool. */
  readonly modelInvocable: boolean;
  /** A user may call it up in a message. */
  readonly userInvocable: boolean;
}

/** Where the files are that a skill's instructions mention. */
export type SkillResourceBase =
  | { readonly kind: "directory"; readonly path: string }
  | { readonly kind: "url"; readonly url: string }
  | { readonly kind: "opaque"; readonly description: string };

export interface SkillSummary {
  readonly name: string;
  readonly path?: string;
  readonly description: string;
  readonly whenToUse?: string;
  /** Without it, models and users may call the skill. */
  readonly invocation?: SkillInvocation;
  /** Where it comes from, such as "bundled". */
  readonly source: string;
  readonly provider: string;
  readonly resourceBase?: SkillResourceBase;
}

/** A skill as its provider lists it. */
export interface SkillCandidate extends SkillSummary {
  readonly rank: number;
  /** What the provider needs to load it. */
  readonly locator: unknown;
  readonly metadata?: unknown;
}

export interface SkillDefinition extends SkillSummary {
  /** The instructions. */
  readonly content: string;
  readonly metadata?: unknown;
}

export type RuntimeSkill = Omit<SkillDefinition, "provider"> & { readonly provider?: string };

/** Who is asking, and from where. */
export interface SkillView {
  readonly scope?: ScopeKey | undefined;
  readonly cwd?: string | undefined;
  readonly signal?: AbortSignal | undefined;
}

export interface SkillObservation {
  readonly candidates: readonly SkillCandidate[];
  /** False: some are missing, and the provider is asked again the next time. */
  readonly complete: boolean;
}

type Listing = readonly SkillCandidate[] | SkillObservation | undefined;

export interface SkillProvider {
  readonly name: string;
  list(view: SkillView): Listing | Promise<Listing>;
  get(candidate: SkillCandidate, view: SkillView): SkillDefinition | undefined | Promise<SkillDefinition | undefined>;
}

export interface SkillProviderControl {
  /** What the provider lists has changed. */
  readonly invalidate: () => void;
}

export function isSkillName(text: string): boolean {
  return text.length <= MAX_NAME_LENGTH && SKILL_NAME.test(text);
}

export function isModelInvocable({ invocation }: SkillSummary): boolean {
  return invocation?.modelInvocable ?? true;
}

export function isUserInvocable({ invocation }: SkillSummary): boolean {
  return invocation?.userInvocable ?? true;
}

export function toSummary(skill: SkillSummary): SkillSummary {
  const { name, path, description, whenToUse, source, provider, resourceBase } = skill;
  return {
    name,
    ...(path !== undefined && { path }),
    description,
    ...(whenToUse !== undefined && { whenToUse }),
    invocation: { modelInvocable: isModelInvocable(skill), userInvocable: isUserInvocable(skill) },
    source,
    provider,
    ...(resourceBase && { resourceBase }),
  };
}
