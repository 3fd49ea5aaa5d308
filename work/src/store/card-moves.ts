import type { Store, SyncStatement } from "@plenvaro/core";

/** A card that has yet to follow accepted work from one person to the other. */
export interface CardMove {
  card_id: string;
  from: string;
  to: string;
}

/** Cards lie in another store. So their moves are stored with the acceptance, and stay here until they are made. */
export class CardMoves {
  private readonly insert: SyncStatement;
  private readonly select: SyncStatement<CardMove & { id: number }>;
  private readonly remove: SyncStatement;

  constructor(file: Store) {
    this.insert = file.prepare(
      "INSERT INTO card_moves (workspace_id, card_id, from_person, to_person) VALUES (?, ?, ?, ?)",
    );
    this.select = file.prepare(
      `SELECT id, card_id, from_person AS "from", to_person AS "to" FROM card_moves WHERE workspace_id = ? ORDER BY id`,
    );
    this.remove = file.prepare("DELETE FROM card_moves WHERE id = ?");
  }

  add(workspace_id: string, { card_id, from, to }: CardMove): void {
    this.insert.run(workspace_id, card_id, from, to);
  }

  /** The oldest first. */
  pending(workspace_id: string): (CardMove & { id: number })[] {
    return this.select.all(workspace_id);
  }

  finish(id: number): void {
    this.remove.run(id);
  }
}
