export interface Skill {
  name: string;
  /** "self": the person wrote it. */
  source: "self" | "skill" | "memory";
  hidden?: boolean | undefined;
}

const STRENGTH: Record<Skill["source"], number> = { self: 2, skill: 1, memory: 0 };

/** Of skills with the same name the one with the strongest source stays, and of those the first. */
export function dedupeSkills(skills: readonly Skill[]): Skill[] {
  const byKey = new Map<string, Skill>();
  for (const skill of skills) {
    const key = keyOf(skill);
    const rival = byKey.get(key);
    if (key !== "" && (!rival || STRENGTH[skill.source] > STRENGTH[rival.source])) byKey.set(key, skill);
  }
  return [...byKey.values()].sort((a, b) => Number(a.name > b.name) - Number(a.name < b.name));
}

/** What the person has hidden doesn't come back as something learned. */
export function withLearned(stored: readonly Skill[], learned: readonly string[]): Skill[] {
  const hiddenKeys = new Set(stored.filter(({ hidden }) => hidden).map(keyOf));
  const merged = dedupeSkills([...stored, ...learned.map((name): Skill => ({ name, source: "skill" }))]);
  return merged.filter((skill) => skill.source === "self" || !hiddenKeys.has(keyOf(skill)));
}

function keyOf({ name }: Skill): string {
  return name.trim().toLowerCase();
}
