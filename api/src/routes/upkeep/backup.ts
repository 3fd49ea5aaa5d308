/*
 * Lets the server's owner export a backup of all brands through the port, and answers with a
 * report about the package: where it lies, what it holds and what was pruned.
 */
import { z } from "zod";
import { ok } from "../../gateway/envelopes.ts";
import { requireServerOwner } from "../../gateway/guards.ts";
import { body } from "../../gateway/request-body.ts";
import { route, type Route } from "../../gateway/route.ts";

export interface BackupAnswer {
  /** The package's path on the server. The package itself is never sent. */
  out: string;
  bytes: number;
  events: number;
  brands: number;
  kept: number;
  pruned: string[];
  warnings: string[];
  at: string;
}

export interface BackupPort {
  /**
   * The explicit undefined fits what zod's optional gives, so the parsed body can be passed on as
   * it is.
   */
  export(input: { keep?: number | undefined }): Promise<BackupAnswer>;
}

const ExportBody = z.object({ keep: z.int().optional() });

export function backupRoutes(port: BackupPort): Route[] {
  return [
    route(
      {
        method: "post",
        path: "/v1/backup/export",
        operationId: "exportBackup",
        summary: "把所有品牌的数据备份成一个包，写进备份目录",
        tag: "kernel",
        auth: "bearer",
        assignment: true,
        body: ExportBody,
        returns: "BackupAnswer",
      },
      async (context, deps) => {
        // Stands before the body is read and the export starts, so a caller who is refused causes
        // no work.
        requireServerOwner(context, deps);
        return ok(context, await port.export(await body(context, ExportBody)));
      },
    ),
  ];
}
