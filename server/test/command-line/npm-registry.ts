/*
 * Answers npm's requests from memory on a free local port. `publish` packs the files into an
 * archive and enters it in two maps, one for archives by path and one for package documents by
 * name, and the request handler reads both. `tamperWith` changes only the first map, and `hold` is
 * looked at on each request, so a test can alter either between two installations.
 */
import { createHash } from "node:crypto";
import { once } from "node:events";
import { mkdirSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { dirname, join } from "node:path";
import { create } from "tar";
import { type Scope, scratchDirectory } from "../../src/testing/index.ts";

export interface PublishedPackage {
  name: string;
  version: string;
  bin?: Record<string, string>;
  scripts?: Record<string, string>;
  dependencies?: Record<string, string>;
  /** Their texts, by path. */
  files: Record<string, string>;
}

export interface NpmRegistry {
  url: string;
  /** The integrity value of the package. The last version published is "latest". */
  publish(published: PublishedPackage): Promise<string>;
  /** Serves other bytes than those whose integrity value it names. */
  tamperWith(name: string, version: string): void;
  /** While it holds, no package is sent. */
  hold: boolean;
}

interface Listed {
  latest: string;
  versions: Record<string, { dist: { tarball: string; integrity: string } }>;
}

/** A registry as npm asks one: package documents and archives, and nothing else. */
export async function startNpmRegistry(scope: Scope): Promise<NpmRegistry> {
  const directory = scratchDirectory(scope);
  const listed = new Map<string, Listed>();
  const archives = new Map<string, Buffer>();
  const server = createServer((request, response) => {
    const path = decodeURIComponent(request.url ?? "");
    const archive = archives.get(path);
    const found = listed.get(path.slice(1));
    // No answer is ever sent to such a request, even if `hold` is cleared later; npm has to ask
    // again.
    if (archive && registry.hold) return;
    if (archive) response.end(archive);
    else if (found) {
      const { latest, versions } = found;
      response.setHeader("content-type", "application/json");
      response.end(JSON.stringify({ name: path.slice(1), "dist-tags": { latest }, versions }));
    } else response.writeHead(404).end("{}");
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  scope.after(() => {
    server.close();
    // `close` alone would wait for requests still held open, so their connections are cut.
    server.closeAllConnections();
  });
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

  const registry: NpmRegistry = {
    url,
    hold: false,
    async publish({ files, ...manifest }) {
      const { name, version } = manifest;
      const home = join(directory, name.replace("/", "-"), version);
      // The manifest becomes `package.json`, but `files` is spread after it and may replace it.
      for (const [path, text] of Object.entries({ "package.json": JSON.stringify(manifest), ...files })) {
        // npm's archives keep everything below one top directory, by custom `package`.
        const file = join(home, "package", path);
        mkdirSync(dirname(file), { recursive: true });
        writeFileSync(file, text, { mode: 0o755 });
      }
      const chunks: Buffer[] = [];
      for await (const chunk of create({ cwd: home, gzip: true }, ["package"])) chunks.push(Buffer.from(chunk));
      const archive = Buffer.concat(chunks);
      const path = `/${name}/-/${version}.tgz`;
      archives.set(path, archive);
      const integrity = `sha512-${createHash("sha512").update(archive).digest("base64")}`;
      // Earlier versions stay available; publishing the same version again replaces its entry.
      const versions = {
        ...listed.get(name)?.versions,
        [version]: { ...manifest, dist: { tarball: url + path, integrity } },
      };
      listed.set(name, { latest: version, versions });
      return integrity;
    },
    tamperWith(name, version) {
      const path = `/${name}/-/${version}.tgz`;
      // The listed integrity value stays as it was, so the longer archive fails npm's check.
      archives.set(path, Buffer.concat([archives.get(path) ?? Buffer.alloc(0), Buffer.from("more")]));
    },
  };
  return registry;
}
