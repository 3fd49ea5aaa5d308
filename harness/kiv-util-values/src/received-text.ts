/** Text that arrives in fragments. They are kept as they came: joining them at every read would take quadratic time. */
export class ReceivedText {
  private fragments: string[] = [];
  /** The offset at which each fragment ends. */
  private ends: number[] = [];

  get size(): number {
    return this.ends.at(-1) ?? 0;
  }

  add(fragment: string): void {
    if (fragment === "") return;
    this.ends.push(this.size + fragment.length);
    this.fragments.push(fragment);
  }

  /** The parts of fragments that cover a range, in order. */
  pieces(start: number, end: number): string[] {
    const pieces: string[] = [];
    for (let index = this.fragmentAt(start), at = start; at < end; index += 1) {
      const fragment = this.fragments[index] ?? "";
      const fragmentEnd = this.ends[index] ?? end;
      const fragmentStart = fragmentEnd - fragment.length;
      pieces.push(fragment.slice(at - fragmentStart, end - fragmentStart));
      at = fragmentEnd;
    }
    return pieces;
  }

  slice(start: number, end: number): string {
    const pieces = this.pieces(start, end);
    return pieces.length === 1 ? (pieces[0] ?? "") : pieces.join("");
  }

  /** Takes the whole text in place of the fragments, if they say the same. */
  unite(text: string): boolean {
    if (text.length !== this.size) return false;
    if (
      !this.fragments.every((fragment, index) => text.startsWith(fragment, (this.ends[index] ?? 0) - fragment.length))
    ) {
      return false;
    }
    this.fragments = [];
    this.ends = [];
    this.add(text);
    return true;
  }

  private fragmentAt(offset: number): number {
    let low = 0;
    let high = this.ends.length;
    while (low < high) {
      const middle = (low + high) >> 1;
      if ((this.ends[middle] ?? 0) <= offset) low = middle + 1;
      else high = middle;
    }
    return low;
  }
}
