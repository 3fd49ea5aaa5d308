/*
 * Implements what the storage routes call: show what is in use, test a form, save it, and move to
 * what was saved. Testing works on the form as typed and stores nothing. Moving takes no form but
 * reads the saved one, so a save has to come first. The move runs as a job, whose id the caller
 * uses to follow it.
 */
import { ApiError } from "@plenvaro/api";
import type { StorageForm, StoragePort } from "@plenvaro/api/routes/upkeep/storage";
import { BLOB_URL_ENV } from "@plenvaro/blob";
import type { Server } from "../assembly/server.ts";
import { bucketFieldsOf, bucketUrlOf, FIELDS } from "./backends/target.ts";
import { testBlobs, testPostgres } from "./connection-tests.ts";
import type { Storage } from "./feature.ts";
import { DATABASE_URL_ENV } from "./files.ts";
import { MigrationJobs } from "./migration-jobs.ts";
import { currentStorage } from "./storage-view.ts";

/** It belongs to the machine, and to no brand. Saving it changes nothing about what is in use. */
const STORAGE_SECRET_ID = "storage:target";

export function createStorage(server: Server, storage: Storage): StoragePort {
  const { secrets, clock } = server;
  // Made once for the port, since the rule of one move at a time holds within a single
  // `MigrationJobs`.
  const jobs = new MigrationJobs(server, storage);
  return {
    current: () => currentStorage(server, storage),

    async test(input) {
      const bucketUrl = bucketUrlOf(input);
      // Both tests run side by side, and a part that the form leaves out stays undefined instead
      // of counting as failed. A bucket without an endpoint, or the reverse, counts as left out.
      const [database, blobs] = await Promise.all([
        input.database_url ? testPostgres(input.database_url) : undefined,
        bucketUrl ? testBlobs(bucketUrl, input, clock) : undefined,
      ]);
      return { database, blobs };
    },

    save(input) {
      if (!secrets.available) {
        throw new ApiError(
          "not_implemented",
          "这台机器没有本机加密库的密钥（PLENVARO_SECRETS_KEY 未设置），不能保存数据后端的凭据——绝不明文落盘",
        );
      }
      // Read before the write, because `put` below is given the merged set of fields and not just
      // the new ones.
      const before = secrets.get(STORAGE_SECRET_ID);
      // A blank field keeps its saved value. With region "a" and bucket "b" saved, a form with
      // only bucket "c" stores region "a" and bucket "c". So a field can be replaced by saving,
      // but not emptied.
      const fields = FIELDS.map((name) => [name, input[name] || before?.[name] || ""] as const);
      const filled = fields.filter(([, value]) => value !== "");
      // Reached only if the form is blank and nothing was saved either.
      if (filled.length === 0) throw new ApiError("invalid_input", "没有任何字段可存");
      // Answers with the names of the fields in sorted order, never with their values, as these
      // include passwords.
      return { saved_fields: secrets.put(STORAGE_SECRET_ID, Object.fromEntries(filled)).field_names.toSorted() };
    },

    migrate(by) {
      const saved = secrets.get(STORAGE_SECRET_ID);
      if (saved) return jobs.start(by, movablePartOf(saved, server));
      throw new ApiError("invalid_input", "还没保存新后端的配置：先在「接我的云」里填好并点「测试连接」");
    },

    job: (id) => jobs.require(id),
  };
}

/** A backend that the environment names stays in use, so a copy of it would go stale at once. */
function movablePartOf(saved: StorageForm, { env }: Server): StorageForm {
  const { database_url } = saved;
  // A condition that fails spreads nothing into the target. If the environment names the database
  // and the saved form has both parts, only the bucket's fields remain. `bucketFieldsOf` drops the
  // database address, so the second line can't bring back what the first held back.
  const target = {
    ...(database_url && !env[DATABASE_URL_ENV]?.trim() && { database_url }),
    ...(bucketUrlOf(saved) && !env[BLOB_URL_ENV] && bucketFieldsOf(saved)),
  };
  if (Object.keys(target).length > 0) return target;
  throw new ApiError(
    "invalid_input",
    `没有可以搬的：配置里没有数据库或完整的桶地址，或者它已经由 ${DATABASE_URL_ENV} / ${BLOB_URL_ENV} 定下了`,
  );
}
