import { present } from "../store-context.ts";

export interface UploadFacts {
  filename?: string;
  uploaded_by?: string;
  uploaded_at?: string;
  content_sha256?: string;
  /** In bytes. */
  size?: number;
}

export interface NewSource {
  /** "upload", "web" and others. */
  kind: string;
  /** Where the content lives: a URL, or an upload's blob URI. With `kind` it tells one source from another. */
  ref: string;
  parser: string;
  acl_inherit: boolean;
  upload?: UploadFacts;
}

/** Where some of a brand's knowledge came from. */
export interface KnowledgeSource extends Omit<NewSource, "upload">, UploadFacts {
  id: string;
  workspace_id: string;
  /** How many were cut at the last sync. */
  chunks: number;
  last_synced_at?: string;
  last_content_hash?: string;
  deleted_at?: string;
}

export interface SourceRow extends Pick<KnowledgeSource, "id" | "workspace_id" | "kind" | "ref" | "parser" | "chunks"> {
  acl_inherit: number;
  last_synced_at: string | null;
  last_content_hash: string | null;
  filename: string | null;
  uploaded_by: string | null;
  uploaded_at: string | null;
  content_sha256: string | null;
  size_bytes: number | null;
  deleted_at: string | null;
}

export function sourceOf(row: SourceRow): KnowledgeSource {
  const { id, workspace_id, kind, ref, parser, chunks, acl_inherit, size_bytes: size, ...optional } = row;
  return {
    id,
    workspace_id,
    kind,
    ref,
    parser,
    chunks,
    acl_inherit: acl_inherit === 1,
    ...present({ ...optional, size }),
  };
}
