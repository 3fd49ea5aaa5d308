import type { Store } from "@plenvaro/core";

/** The company facts that English mail needs in an English form. */
export const TRANSLATED_FACTS = ["legal_name", "postal_address"] as const;
export type TranslatedFact = (typeof TRANSLATED_FACTS)[number];

export interface EnglishForms {
  /** By a model. It never stands in outward text. */
  suggested?: string;
  /** By a person. */
  confirmed?: string;
}

/** One brand's English forms, by the fact and its exact wording. */
export interface CompanyLocales {
  get(fact: TranslatedFact, source: string): EnglishForms;
  suggest(fact: TranslatedFact, source: string, english: string): void;
  confirm(fact: TranslatedFact, source: string, english: string): void;
}

export function companyLocalesOf(store: Store, workspace_id: string): CompanyLocales {
  const setter = (column: keyof EnglishForms) => (fact: TranslatedFact, source: string, english: string) =>
    void store
      .prepare(
        `INSERT INTO company_locales (workspace_id, fact, source, ${column}) VALUES (?, ?, ?, ?)
         ON CONFLICT (workspace_id, fact, source) DO UPDATE SET ${column} = excluded.${column}`,
      )
      .run(workspace_id, fact, source, english);
  return {
    get(fact, source) {
      const row = store
        .prepare<Record<keyof EnglishForms, string | null>>(
          "SELECT suggested, confirmed FROM company_locales WHERE workspace_id = ? AND fact = ? AND source = ?",
        )
        .get(workspace_id, fact, source);
      return {
        ...(row?.suggested && { suggested: row.suggested }),
        ...(row?.confirmed && { confirmed: row.confirmed }),
      };
    },
    suggest: setter("suggested"),
    confirm: setter("confirmed"),
  };
}
