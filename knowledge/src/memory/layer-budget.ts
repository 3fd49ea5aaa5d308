/*
 * Checks, before a write, that a memory layer stays within its size limit. The caller supplies the
 * bodies, and the error carries both sizes.
 */
import { KnowledgeError } from "../knowledge-error.ts";

export const MEMORY_LAYER_MAX_BYTES = 65_536;

export class MemoryLayerBudgetError extends KnowledgeError {
  override readonly name = "MemoryLayerBudgetError";
  /** What the layer would have held. */
  readonly actualBytes: number;
  readonly maxBytes: number;

  constructor(actualBytes: number, maxBytes: number) {
    super(
      "invalid_input",
      `该记忆层写入后将占 ${actualBytes} 字节，超出上限 ${maxBytes} 字节（64 KiB）；请精简内容或清理旧条目后再保存`,
    );
    this.actualBytes = actualBytes;
    this.maxBytes = maxBytes;
  }
}

export interface LayerWrite {
  /** What the layer holds now. */
  bodies: readonly string[];
  nextBody: string;
  /** The one of `bodies` that makes way. */
  replaceBody?: string;
  maxBytes?: number;
}

export function assertMemoryLayerBytesWithinLimit(write: LayerWrite): void {
  const { bodies, nextBody, replaceBody = "", maxBytes = MEMORY_LAYER_MAX_BYTES } = write;
  // `replaceBody` must be among `bodies`, or the sum comes out too small. With 65,000 bytes held,
  // 1,200 new and 1,000 replaced, 65,200 remain and fit. Exactly the limit still passes.
  const projected = byteCount([...bodies, nextBody]) - byteCount([replaceBody]);
  if (projected > maxBytes) throw new MemoryLayerBudgetError(projected, maxBytes);
}

/**
 * Counts UTF-8 bytes, not characters: "记忆" is two characters but six bytes.
 */
export function byteCount(bodies: readonly string[]): number {
  return bodies.reduce((sum, body) => sum + Buffer.byteLength(body), 0);
}
