import { FieldScanner, ValueField } from "./field-scanner.ts";
import type { JsonObject, JsonValue } from "./json-value.ts";
import { ReceivedText } from "./received-text.ts";
import { StringField } from "./string-field.ts";

/** A question that was asked before, and what it was answered. */
interface Question {
  isCompletion: boolean;
  ask(): unknown;
  last: unknown;
}

/**
 * The arguments of one tool call, readable while a model is still writing them. Offsets and lengths count UTF-16 units.
 *
 * The questions that end in `Now` only answer. The others are remembered as well: `refresh` tells whether any of them
 * would now be answered differently, so whoever shows the arguments knows when to show them anew.
 */
export class PartialArguments {
  private readonly received = new ReceivedText();
  private readonly scanner = new FieldScanner(this.received);
  /** Values that were asked for, parsed; absent when their text isn't JSON. */
  private readonly values = new Map<ValueField, JsonValue | undefined>();
  private readonly questions = new Map<string, Question>();
  private record: JsonObject | undefined;
  private sealed = false;

  /** A view over arguments whose text is complete. */
  static ofText(text: string): PartialArguments {
    const view = new PartialArguments();
    view.add(text);
    view.sealed = true;
    return view;
  }

  /** A view over arguments that have been parsed already. */
  static ofRecord(record: JsonObject): PartialArguments {
    const view = new PartialArguments();
    view.record = record;
    view.sealed = true;
    return view;
  }

  /** Takes the next fragment. A view of complete arguments takes no more. */
  add(fragment: string): void {
    if (!this.sealed) this.received.add(fragment);
  }

  /** The decoded text so far of a member that is a string. */
  textNow(key: string): string | undefined {
    return this.record ? this.recordedText(key) : this.stringField(key)?.text();
  }

  /** The first characters of a member that is a string. */
  textPrefixNow(key: string, maxLength: number): string | undefined {
    return this.record ? this.recordedText(key)?.slice(0, maxLength) : this.stringField(key)?.prefix(maxLength);
  }

  /** The length so far of a member that is a string. Counting may stop at `limit`. */
  lengthNow(key: string, limit = Infinity): number | undefined {
    return this.record ? this.recordedText(key)?.length : this.stringField(key)?.length(limit);
  }

  /** A member that isn't a string, once it has arrived whole. */
  valueNow(key: string): JsonValue | undefined {
    if (this.record) {
      const value = this.member(key);
      return typeof value === "string" ? undefined : value;
    }
    const field = this.field(key);
    if (!(field instanceof ValueField) || field.end === undefined) return undefined;
    if (!this.values.has(field)) this.values.set(field, parse(this.received.slice(field.start, field.end)));
    return this.values.get(field);
  }

  /** Whether a member has arrived whole. */
  isCompleteNow(key: string): boolean {
    return this.record ? Object.hasOwn(this.record, key) : this.field(key)?.end !== undefined;
  }

  text(key: string): string | undefined {
    return this.remember("text", key, () => this.textNow(key));
  }

  textPrefix(key: string, maxLength: number): string | undefined {
    return this.remember(`prefix ${maxLength}`, key, () => this.textPrefixNow(key, maxLength));
  }

  length(key: string, limit = Infinity): number | undefined {
    return this.remember(`length ${limit}`, key, () => this.lengthNow(key, limit));
  }

  value(key: string): JsonValue | undefined {
    return this.remember("value", key, () => this.valueNow(key));
  }

  isComplete(key: string): boolean {
    return this.remember("complete", key, () => this.isCompleteNow(key));
  }

  /**
   * Answers a question and remembers it under its kind and key; the first question with both stays. `comparison` gives
   * what to compare in place of the answer. Questions of the kind "complete" are asked after all others.
   */
  remember<Answer>(
    kind: string,
    key: string,
    read: () => Answer,
    comparison: (answer: Answer) => unknown = (answer) => answer,
  ): Answer {
    const answer = read();
    const name = `${kind}/${key}`;
    if (!this.sealed && !this.questions.has(name)) {
      const ask = (): unknown => comparison(read());
      this.questions.set(name, { isCompletion: kind === "complete", ask, last: comparison(answer) });
    }
    return answer;
  }

  /** Whether a remembered question is answered differently than at the last refresh. */
  refresh(): boolean {
    let changed = false;
    const questions = [...this.questions.values()];
    for (const question of questions.sort((a, b) => Number(a.isCompletion) - Number(b.isCompletion))) {
      const answer = question.ask();
      if (!Object.is(answer, question.last)) changed = true;
      question.last = answer;
    }
    if (this.sealed) this.questions.clear();
    return changed;
  }

  /** The view of the final text: this one when the fragments said the same, else a new one. */
  settle(text: string): PartialArguments {
    if (this.record || !this.received.unite(text)) return PartialArguments.ofText(text);
    this.sealed = true;
    return this;
  }

  /** A range of the received text. */
  slice(start: number, end: number): string {
    return this.received.slice(start, end);
  }

  private field(key: string): StringField | ValueField | undefined {
    this.scanner.scan();
    return this.scanner.fields.get(key);
  }

  private stringField(key: string): StringField | undefined {
    const field = this.field(key);
    return field instanceof StringField ? field : undefined;
  }

  private member(key: string): JsonValue | undefined {
    return this.record && Object.hasOwn(this.record, key) ? this.record[key] : undefined;
  }

  private recordedText(key: string): string | undefined {
    const value = this.member(key);
    return typeof value === "string" ? value : undefined;
  }
}

function parse(text: string): JsonValue | undefined {
  try {
    return JSON.parse(text) as JsonValue;
  } catch {
    // A fault inside one value. The model's call as a whole is refused when it ends; until then the value is missing.
    return undefined;
  }
}
