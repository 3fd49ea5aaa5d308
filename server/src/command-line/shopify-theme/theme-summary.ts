import { recordOf, textOf } from "@plenvaro/contracts/lenient";

export interface ThemeSummary {
  id: string;
  name: string;
  /** "main" or "live" is what customers see. */
  role: string;
  updated_at?: string;
  preview_url?: string;
}

/** From a theme in the tool's JSON. Nothing for one without an id. */
export function toThemeSummary(row: unknown): ThemeSummary | undefined {
  const { id: given, name, role, updated_at, preview_url } = recordOf(row);
  const id = typeof given === "number" ? String(given) : textOf(given);
  if (id === "") return undefined;
  const link = textOf(preview_url);
  return {
    id,
    name: textOf(name) || id,
    role: textOf(role) || "unpublished",
    ...(typeof updated_at === "string" && { updated_at }),
    ...(link.startsWith("https://") && { preview_url: link }),
  };
}
