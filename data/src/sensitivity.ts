/** From what everybody may know to what only a few may. */
export const SENSITIVITIES = ["public", "internal", "confidential", "restricted"] as const;

export type Sensitivity = (typeof SENSITIVITIES)[number];

/** Higher is more sensitive. */
export function sensitivityRank(level: Sensitivity): number {
  return SENSITIVITIES.indexOf(level);
}

export function sensAtMost(level: Sensitivity, cap: Sensitivity): boolean {
  return sensitivityRank(level) <= sensitivityRank(cap);
}

export function isSensitivity(value: unknown): value is Sensitivity {
  return SENSITIVITIES.some((level) => level === value);
}
