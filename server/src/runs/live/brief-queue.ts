import type { Actor } from "@plenvaro/contracts";
import type { MatterEvent, RunSteer } from "@plenvaro/work";

type Words = RunSteer<Required<Actor>>;

/** What people have said into matters whose run couldn't take it any more. */
export class BriefQueue {
  private readonly byMatter = new Map<string, Words[]>();

  add(words: Words): void {
    this.keep(words.matter_id, [...this.of(words.matter_id), words]);
  }

  /** For lines that a run never took: they were said before any that came too late for it. */
  putFirst(matter_id: string, words: Words[]): void {
    this.keep(matter_id, [...words, ...this.of(matter_id)]);
  }

  /** A run acts for one person under one assignment, so each sender gets a run of their own. */
  takeOfNextSender(matter_id: string): Words[] {
    const waiting = this.of(matter_id);
    const isNext = ({ actor }: Words): boolean => actor.assignment_id === waiting[0]?.actor.assignment_id;
    this.keep(
      matter_id,
      waiting.filter((words) => !isNext(words)),
    );
    return waiting.filter(isNext);
  }

  messagesOf(matter_id: string): MatterEvent[] {
    return this.of(matter_id).map(({ message }) => message);
  }

  drop(matter_id: string): void {
    this.byMatter.delete(matter_id);
  }

  private of(matter_id: string): Words[] {
    return this.byMatter.get(matter_id) ?? [];
  }

  private keep(matter_id: string, words: Words[]): void {
    if (words.length > 0) this.byMatter.set(matter_id, words);
    else this.drop(matter_id);
  }
}

export function briefOf(words: readonly Pick<RunSteer, "brief">[]): string {
  return words.map(({ brief }) => brief).join("\n\n");
}
