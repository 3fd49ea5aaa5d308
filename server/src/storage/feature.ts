import type { Route } from "@plenvaro/api";
import { decodeKey } from "@plenvaro/core";
import { defineFeature, type Feature } from "../assembly/feature.ts";
import type { Server } from "../assembly/server.ts";
import { SECRETS_FILE } from "../secrets/secret-store.ts";
import type { Backends } from "./backends/backends.ts";
import { BLOBS_DIRECTORY, DATA_FILE, DATABASE_URL_ENV, POSTGRES_URL, ROTATION_FILE, STATE_FILE } from "./files.ts";

export { ROTATION_FILE };

/** What `server.shared(storage)` gives. */
export interface Storage {
  /** The data store and the blobs of all brands, wherever they lie. */
  open(): Promise<Backends>;
  /** For the feature of backups to fill. */
  lastBackupAt?: () => string | undefined;
}

/** Those of the people that its blobs are about, and those of its records' personal fields. */
const OWN_KEYS = { own: "instr(key_id, :ws || '/') = 1", recordIn: "key_id" };

const copies = () => import("./backends/remote-copies.ts");

/** Where records and blobs lie and their move elsewhere, the rotation of the secrets key, and erasure. */
export const storage: Feature<undefined, Storage> = defineFeature<undefined, Storage>({
  name: "storage",
  files: {
    [DATA_FILE]: {
      of: "shared",
      brandRows: { _subject_keys: OWN_KEYS, _tombstones: OWN_KEYS },
      elsewhere: {
        fetchInto: async (path, server) => (await copies()).fetchRecords(await server.shared(storage).open(), path),
        fetchBeforeStart: async (path, stopped) => (await copies()).fetchRecordsBeforeStart(stopped, path),
        replaceWith: async (path, server) => (await copies()).replaceRecords(await server.shared(storage).open(), path),
      },
    },
    [BLOBS_DIRECTORY]: { of: "shared", holds: "media" },
    [STATE_FILE]: { of: "machine" },
    [ROTATION_FILE]: { of: "machine" },
  },
  problemWithSettings(env) {
    // Neither value is repeated: both are secret.
    const url = env[DATABASE_URL_ENV]?.trim();
    if (url && !POSTGRES_URL.test(url)) return `${DATABASE_URL_ENV} 必须以 postgres:// 开头。`;
    const key = env.PLENVARO_DATA_KEY?.trim();
    if (key && !decodeKey(key)) return "PLENVARO_DATA_KEY 必须是 32 字节密钥（64 位十六进制，或 base64）。";
    return undefined;
  },
  start: startStorage,
  async afterImport({ server }, arrived) {
    if (arrived.includes(SECRETS_FILE)) (await server.shared(storage).open()).followRestoredSecrets();
  },
  paths: ["/v1/storage", "/v1/secrets/rotate", "/v1/privacy"],
  async routes(_moduleOf, server): Promise<Route[]> {
    const [{ storageRoutes }, { rotationRoutes, erasureRoutes }, { createStorage }, { createRotation }, { erase }] =
      await Promise.all([
        import("@plenvaro/api/routes/upkeep/storage"),
        import("@plenvaro/api/routes/upkeep/owner"),
        import("./storage-port.ts"),
        import("./rotation/rotate.ts"),
        import("./erasure.ts"),
      ]);
    const shared = server.shared(storage);
    return [
      ...storageRoutes(createStorage(server, shared)),
      ...rotationRoutes(createRotation(server)),
      ...erasureRoutes(async (by, input) => erase(server.brands.forWorkspace(by.workspace_id), shared, by, input)),
    ];
  },
});

function startStorage(server: Server): Storage {
  let opened: Promise<Backends> | undefined;
  server.onClose(async () => (await opened)?.close());
  return { open: () => (opened ??= import("./backends/backends.ts").then(({ Backends }) => new Backends(server))) };
}
