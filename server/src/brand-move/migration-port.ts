/*
 * Connects the owner's requests to the export, inspection and import of brands. Each start first
 * checks what can be checked, so that a bad request is refused in the reply, and only then hands
 * the long work to a `MoveJobs`, whose view is returned. Errors of the checks pass through
 * `asApiErrors`, while errors of the running work end up in the job's view.
 */
import { existsSync } from "node:fs";
import { mkdir } from "node:fs/promises";
import { isAbsolute } from "node:path";
import { ApiError, type BrandImportInput, type BrandMigrationPort } from "@plenvaro/api";
import type { Server } from "../assembly/server.ts";
import { defaultExportDir, sizeOf } from "./brand-content.ts";
import { tooNew } from "./container/read-container.ts";
import { assertPassword } from "./container/sealed-secrets.ts";
import { exportBrand } from "./export-brand.ts";
import { ARRIVAL_DIRECTORY } from "./files.ts";
import { importBrand, readCredentials, type ImportOrder } from "./import/import-brand.ts";
import { compatOf, openPackages, viewOf } from "./inspect.ts";
import { MoveJobs } from "./jobs.ts";
import { BrandMigrationError } from "./migration-error.ts";

/** For the server's owner, whom the routes have checked: it names paths of this machine, and sees every brand. */
export function createBrandMigrationPort(server: Server): BrandMigrationPort {
  // Shared by both starts, so an export also holds up an import.
  const jobs = new MoveJobs(server);
  return {
    size: (actor) => sizeOf(server.brands.forWorkspace(actor.workspace_id)),

    startExport: ({ workspace_id }, { out_dir: outDir = defaultExportDir(server), parts, password }) =>
      asApiErrors(async () => {
        if (!isAbsolute(outDir)) throw new ApiError("invalid_input", "导出文件夹要写完整路径");
        if (password !== undefined) assertPassword(password);
        // A folder that is there already is no error. Mode 0o700 applies to folders created here
        // and leaves them to the server's own user.
        await mkdir(outDir, { recursive: true, mode: 0o700 }).catch((cause: unknown) => {
          throw new ApiError("invalid_input", `这个文件夹建不出来：${outDir}`, { cause });
        });
        const brand = server.brands.forWorkspace(workspace_id);
        return jobs.start({ kind: "export", workspace_id }, (job) =>
          exportBrand(brand, { outDir, parts, password }, job),
        );
      }),

    inspect: (actor, files) =>
      asApiErrors(async () => {
        const brands = server.identity
          .listWorkspaces()
          .map(({ id, brand }) => ({ workspace_id: id, name: brand.name }));
        return viewOf(await openPackages(files), brands, actor.workspace_id);
      }),

    startImport: (actor, input) =>
      asApiErrors(async () => {
        // The packages are opened and the password tried before the check for a waiting import, so
        // a bad package is reported first.
        const order = await orderOf(server, input, actor.person_id);
        if (existsSync(server.pathOf(`${ARRIVAL_DIRECTORY}/`))) {
          throw new ApiError("conflict", "上一个导入的品牌还在等重启。先重启服务，再导入下一个");
        }
        const { workspace_id } = order.set.header.brand;
        return jobs.start({ kind: "import", workspace_id }, (job) => importBrand(server, order, job));
      }),

    job: (id) => jobs.view(id),
    cancel: (id) => jobs.cancel(id),
  };
}

/** All that can be refused at once, the password too. */
async function orderOf(server: Server, input: BrandImportInput, importer_id: string): Promise<ImportOrder> {
  const { password, without_secrets, existing } = input;
  if (server.mode === "memory") throw new ApiError("not_implemented", "内存档没有数据目录，导入不了品牌");
  const set = await openPackages(input.files);
  if (compatOf(set) === "newer") throw tooNew();
  const { workspace_id, name } = set.header.brand;
  const isHere = server.identity.getWorkspace(workspace_id) !== undefined;
  // `credentials` stays empty on each path but the last. `asCopy` holds only where the brand is
  // already here: asking for a copy of an unknown brand is a plain import.
  const order = { set, asCopy: isHere && existing === "copy", importer_id, credentials: [] };
  if (!set.info) {
    // Media alone can only go into the brand that is here, as neither a new brand nor a copy can
    // be made without the info package.
    if (isHere && !order.asCopy) return order;
    throw new ApiError("invalid_input", "只有素材包导入不了一个新的品牌，请把信息包一起选上");
  }
  // Replacing is never assumed: with an info package, the caller has to name the choice.
  if (isHere && existing === undefined) {
    throw new ApiError("conflict", `这里已经有品牌「${name}」。请选择换掉它（replace），还是另存一份（copy）`);
  }
  // A password is asked for only if the package holds credentials and the caller wants them.
  if (!set.info.header.secrets.included || without_secrets) return order;
  if (password === undefined) throw new ApiError("invalid_input", "包里带着凭据。请输入导出密码，或者选择不导入凭据");
  return { ...order, credentials: await readCredentials(set.info, password) };
}

/**
 * Codes other than "not_found", such as "corrupt" or "wrong_password", become "invalid_input". The
 * original error is kept as the cause.
 */
async function asApiErrors<Result>(work: () => Promise<Result>): Promise<Result> {
  try {
    // Without `await` here, a rejection would leave the function without passing the `catch`.
    return await work();
  } catch (error) {
    if (!(error instanceof BrandMigrationError)) throw error;
    throw new ApiError(error.code === "not_found" ? "not_found" : "invalid_input", error.message, { cause: error });
  }
}
