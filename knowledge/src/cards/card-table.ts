/*
 * Reads and writes card rows for one workspace through cached prepared statements. A write upserts
 * the main row, then uses the `seq` it returns as the rowid of the full-text row, all in one
 * transaction with the scope rows. Reads take a ready condition and add the workspace, the order
 * and the limit.
 */
import type { SyncDb, SyncStatement } from "@plenvaro/core";
import { rangeKey } from "@plenvaro/data/access";
import { ngramText } from "../ngrams.ts";
import { type CardRow, cardToRowValues, rowToCard } from "./card-rows.ts";
import type { FactCard } from "./fact-card.ts";
import type { Where } from "./visibility.ts";

/** Members of `structured` that people search by, though the statement may not repeat them. */
const SEARCHED_MEMBERS = ["question", "product", "product_aliases", "topic", "category", "terms"];

/** One brand's rows of `fact_cards`, kept in step with their scope rows and their full-text row. It knows no rules. */
export class CardTable {
  private readonly db: SyncDb;
  private readonly workspace_id: string;
  /** An import writes thousands of cards in a row. */
  private readonly statements = new Map<string, SyncStatement<unknown>>();

  constructor(db: SyncDb, workspace_id: string) {
    this.db = db;
    this.workspace_id = workspace_id;
  }

  get(id: string): FactCard | undefined {
    const query = "SELECT * FROM fact_cards WHERE id = ? AND workspace_id = ?";
    const row = this.prepared<CardRow>(query).get(id, this.workspace_id);
    return row && rowToCard(row);
  }

  /** Oldest first. */
  select({ sql, parameters }: Where, limit = -1): FactCard[] {
    // `sql` follows an AND without brackets of its own, so a condition with a bare OR would escape
    // the workspace test. `allOf` brackets its parts.
    const query = `SELECT * FROM fact_cards WHERE workspace_id = ? AND ${sql} ORDER BY created_at, id LIMIT ?`;
    return this.prepared<CardRow>(query)
      .all(this.workspace_id, ...parameters, limit)
      .map(rowToCard);
  }

  /** Gives the card as it will be read. */
  write(card: FactCard): FactCard {
    const row = cardToRowValues(card);
    this.db.transaction(() => {
      const rowid = this.writeRow(row);
      this.writeScopes(card);
      this.reindex(rowid, card);
    });
    return rowToCard(row);
  }

  private writeRow(row: CardRow): number {
    const columns = Object.keys(row);
    // An upsert updates the row in place, so its `seq` stays the one under which the text is
    // indexed. Replacing the row could give it a new one.
    const upsert = `
      INSERT INTO fact_cards (${columns.join(", ")}) VALUES (${columns.map(() => "?").join(", ")})
      ON CONFLICT (id) DO UPDATE SET ${columns.map((name) => `${name} = excluded.${name}`).join(", ")}
      RETURNING seq`;
    const [{ seq }] = this.prepared(upsert).all(...Object.values(row)) as [{ seq: number }];
    return seq;
  }

  private writeScopes({ id, scope }: FactCard): void {
    // Deleting first drops ranges that the card no longer has. A card with an empty scope keeps no
    // rows here, so a grant limited to ranges doesn't reach it.
    this.prepared("DELETE FROM fact_card_scopes WHERE card_id = ?").run(id);
    const insert = this.prepared("INSERT OR IGNORE INTO fact_card_scopes (card_id, ref) VALUES (?, ?)");
    for (const range of scope) insert.run(id, rangeKey(range));
  }

  private reindex(rowid: number, card: FactCard): void {
    const text = searchableText(card);
    const indexed = this.prepared<{ text: string }>("SELECT text FROM fact_cards_fts WHERE rowid = ?").get(rowid);
    // A change of status or usage leaves the text alone, which spares the n-grams and the index
    // write.
    if (indexed?.text === text) return;
    const replace = "REPLACE INTO fact_cards_fts (rowid, card_id, text, ngram) VALUES (?, ?, ?, ?)";
    this.prepared(replace).run(rowid, card.id, text, ngramText(text));
  }

  /**
   * The key is the SQL text, so values belong in parameters: written into the text, each new value
   * would add another statement to the map.
   */
  private prepared<Row>(text: string): SyncStatement<Row> {
    const statement = this.statements.get(text) ?? this.db.prepare<unknown>(text);
    this.statements.set(text, statement);
    return statement as SyncStatement<Row>;
  }
}

function searchableText({ subject, statement, structured }: FactCard): string {
  // Lists such as `product_aliases` are flattened, and a missing member adds nothing.
  const members = SEARCHED_MEMBERS.flatMap((name) => structured?.[name] ?? []);
  const others = [subject.key, subject.id, ...members].filter((text) => typeof text === "string");
  // "Lamp 2 weighs 1 kg" with the key "Lamp 2" and the alias "L2" gains just the line "L2", since
  // the key is already in the statement.
  return [statement, ...new Set(others.filter((text) => !statement.includes(text)))].join("\n");
}
