/*
 * Shows the server's owner where records and files are kept, and moves them to another backend.
 * The order is test, save, migrate, then poll. Test and save take the same form, so what was tried
 * can be sent again unchanged. Migrate takes no body and works from what was saved, and the id of
 * the job it returns is what the last route looks up.
 */
import type { Actor } from "@plenvaro/contracts";
import { z } from "zod";
import { body } from "../../gateway/request-body.ts";
import { param } from "../../gateway/request-context.ts";
import type { Route } from "../../gateway/route.ts";
import { forServerOwner } from "./server-owner-routes.ts";

/**
 * Trimming comes first, so the limit of 2,000 counts what is left, and a field of spaces alone
 * becomes an empty one. The refinement refuses lone surrogates: UTF-8 can't encode them, and an
 * encoder would put a replacement character in their place, which would silently change a password
 * or key.
 */
const field = z
  .string()
  .trim()
  .max(2_000)
  .refine((text) => text.isWellFormed())
  .optional();
/**
 * With every field optional, `{}` is valid too, and a client can send just the fields it means to
 * change.
 */
const FormBody = z.object({
  database_url: field,
  blob_endpoint: field,
  blob_bucket: field,
  blob_region: field,
  blob_prefix: field,
  blob_access_key_id: field,
  blob_secret_access_key: field,
});

export type StorageForm = z.infer<typeof FormBody>;

export interface StorageView {
  tier: string;
  database: { kind: "sqlite" | "postgres"; display: string; bytes?: number };
  /** Says what "the database" holds, and what stays in the data directory. */
  note: string;
  blobs: {
    kind: "local" | "s3";
    display: string;
    encrypted: boolean;
    bytes?: number;
    objects?: number;
    reachable?: boolean;
  };
  last_backup_at?: string;
  previous_backend_readonly_until?: string;
  /** Which of the two the environment names. Those can't be moved. */
  env: { database: boolean; blobs: boolean };
  compose_url: string;
}

/**
 * A connection that fails is an ordinary value with a reason, not an exception. That lets the
 * database fail its test while the result for the bucket still reaches the caller.
 */
export type ConnectionTest = { ok: true; detail: string } | { ok: false; reason: string };

/** "export" copies the records. */
export type MigrationStep = "export" | "blobs" | "switch";

/**
 * A snapshot, not a live object: a client asks again by id until `state` is no longer "running".
 * The optional fields may be missing until there is something to put in them.
 */
export interface MigrationJob {
  id: string;
  workspace_id: string;
  by: string;
  state: "running" | "done" | "failed";
  step: MigrationStep;
  started_at: string;
  finished_at?: string;
  copied?: { records: number; blobs: number };
  reason?: string;
}

export interface StoragePort {
  current(): Promise<StorageView>;
  test(input: StorageForm): Promise<{ database?: ConnectionTest; blobs?: ConnectionTest }>;
  /** A field that is left empty keeps what was saved. */
  save(input: StorageForm): { saved_fields: string[] };
  /** Answers at once, and moves to the saved target in the background. */
  migrate(by: Actor): MigrationJob;
  /**
   * Takes no actor, so the limit on who may read a job comes from the owner check in
   * forServerOwner.
   */
  job(id: string): MigrationJob;
}

const tag = "storage";
/**
 * Goes on test, save and migrate. The two reads are declared without it.
 */
const humanOnly = "数据放在哪里只能由主人自己定";

export function storageRoutes(port: StoragePort): Route[] {
  return [
    forServerOwner(
      {
        method: "get",
        path: "/v1/storage",
        operationId: "getStorage",
        summary: "业务记录和文件现在放在哪里",
        tag,
        returns: "StorageView",
      },
      () => port.current(),
    ),
    forServerOwner(
      {
        method: "post",
        path: "/v1/storage/test",
        operationId: "testStorage",
        summary: "试着连一下 Postgres 和桶；什么都不保存",
        tag,
        humanOnly,
        body: FormBody,
        returns: "{ database?, blobs? }，各是 { ok: true, detail } 或 { ok: false, reason }",
      },
      async (context) => port.test(await body(context, FormBody)),
    ),
    forServerOwner(
      {
        method: "put",
        path: "/v1/storage/target",
        operationId: "saveStorageTarget",
        summary: "把新后端的配置存进秘密库；留空的字段保持原样",
        tag,
        humanOnly,
        body: FormBody,
        returns: "{ saved_fields }",
      },
      async (context) => port.save(await body(context, FormBody)),
    ),
    forServerOwner(
      {
        method: "post",
        path: "/v1/storage/migrations",
        operationId: "migrateStorage",
        summary: "在后台搬到保存的后端：复制、核对，然后才切换",
        tag,
        humanOnly,
        returns: "MigrationJob",
      },
      (_context, actor) => port.migrate(actor),
    ),
    forServerOwner(
      {
        method: "get",
        path: "/v1/storage/migrations/:id",
        operationId: "getStorageMigration",
        summary: "一次迁移做到哪一步了",
        tag,
        params: [{ name: "id", in: "path", required: true, description: "迁移的 id" }],
        returns: "MigrationJob",
      },
      (context) => port.job(param(context, "id")),
    ),
  ];
}
