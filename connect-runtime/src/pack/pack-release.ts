import { createHash } from "node:crypto";
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createRequire } from "node:module";
import { tmpdir } from "node:os";
import { dirname, join, resolve } from "node:path";
import { isEntry } from "@plenvaro/core/command-line";
import { build } from "esbuild";
import { create } from "tar";

/** Under this name the host loads it. It is in no registry, and never asked of one. */
const NAME = "@revev-lab/revev-connector";
const SOURCES = dirname(import.meta.dirname);
/** What the bundled code needs of the script runtime. */
const NODE_RANGE = ">=24.0.0";
/** Archives with the same content are the same. */
const MTIME = new Date("2000-01-01T00:00:00Z");

interface Packed {
  name: string;
  version: string;
  /** Below the release. */
  file: string;
  integrity: string;
  dependencies?: Record<string, string>;
  peerDependencies?: Record<string, string>;
}

/**
 * Writes all that an installation needs: the packages, their lock file, and the pin that names the version. Run as a
 * program, it takes the directory as its argument.
 */
export async function packRelease(directory: string): Promise<{ version: string }> {
  mkdirSync(join(directory, "packages"), { recursive: true });
  const server = await packInstalled("@hono/node-server", directory);
  const hono = await packInstalled("hono", directory);
  const connector = await packConnector(directory, { [server.name]: server.version });
  const packages = [connector, server, hono];

  const host = {
    name: "revev-connector-host",
    version: "1.0.0",
    private: true,
    dependencies: Object.fromEntries(packages.map(({ name, file }) => [name, `file:${file}`])),
  };
  const locked = packages.map(({ name, file, ...facts }) => [
    `node_modules/${name}`,
    { ...facts, resolved: `file:${file}` },
  ]);
  const { name, version, dependencies } = host;
  const lock = {
    name,
    version,
    lockfileVersion: 3,
    requires: true,
    packages: { "": { name, version, dependencies }, ...Object.fromEntries(locked) },
  };
  writeJson(join(directory, "package.json"), host);
  writeJson(join(directory, "package-lock.json"), lock);
  writeJson(join(directory, "pin.json"), { name: NAME, version: connector.version, node: NODE_RANGE });
  return { version: connector.version };
}

async function packConnector(directory: string, dependencies: Record<string, string>): Promise<Packed> {
  const work = mkdtempSync(join(tmpdir(), "connector-pack-"));
  try {
    const { outputFiles } = await build({
      entryPoints: { index: join(SOURCES, "index.ts"), host: join(SOURCES, "host.ts") },
      outdir: join(work, "package", "dist"),
      bundle: true,
      splitting: true,
      write: false,
      platform: "node",
      format: "esm",
      target: "node24",
      external: Object.keys(dependencies),
      // Some libraries in it are CommonJS, and ask for the runtime's modules in that way.
      banner: {
        js: 'import { createRequire as requireFrom } from "node:module"; const require = requireFrom(import.meta.url);',
      },
    });
    const digest = createHash("sha256");
    for (const { path, contents } of outputFiles) {
      mkdirSync(dirname(path), { recursive: true });
      writeFileSync(path, contents);
      digest.update(contents);
    }
    const own = JSON.parse(readFileSync(join(SOURCES, "..", "package.json"), "utf8")) as { version: string };
    // Each change of the code is a version of its own, so that an installation can be told from it.
    const version = `${own.version}-b${digest.digest("hex").slice(0, 12)}`;
    const exports = { ".": "./dist/index.js", "./host": "./dist/host.js" };
    const engines = { node: NODE_RANGE };
    writeJson(join(work, "package", "package.json"), {
      name: NAME,
      version,
      type: "module",
      exports,
      engines,
      dependencies,
    });
    return {
      name: NAME,
      version,
      ...(await archive(work, "package", directory, `revev-connector-${version}`)),
      dependencies,
    };
  } finally {
    rmSync(work, { recursive: true });
  }
}

/** A library as it is installed here. */
async function packInstalled(name: string, directory: string): Promise<Packed> {
  const root = packageRoot(name);
  const { version, dependencies, peerDependencies } = JSON.parse(
    readFileSync(join(root, "package.json"), "utf8"),
  ) as Packed;
  const file = await archive(root, ".", directory, `${name.replace(/^@/, "").replace("/", "-")}-${version}`);
  return {
    name,
    version,
    ...file,
    ...(dependencies && { dependencies }),
    ...(peerDependencies && { peerDependencies }),
  };
}

function packageRoot(name: string): string {
  const places = createRequire(import.meta.url).resolve.paths(name) ?? [];
  const root = places
    .map((place) => join(place, name))
    .find((place) => {
      try {
        readFileSync(join(place, "package.json"));
        return true;
      } catch {
        return false;
      }
    });
  if (!root) throw new Error(`${name} isn't installed`);
  return root;
}

async function archive(
  cwd: string,
  content: string,
  directory: string,
  name: string,
): Promise<Pick<Packed, "file" | "integrity">> {
  const chunks: Uint8Array[] = [];
  const options = { cwd, gzip: true, portable: true, mtime: MTIME, ...(content === "." && { prefix: "package" }) };
  for await (const chunk of create(options, [content])) chunks.push(chunk);
  const bytes = Buffer.concat(chunks);
  const file = `packages/${name}.tgz`;
  writeFileSync(join(directory, file), bytes);
  return { file, integrity: `sha512-${createHash("sha512").update(bytes).digest("base64")}` };
}

function writeJson(path: string, value: unknown): void {
  writeFileSync(path, `${JSON.stringify(value, undefined, 2)}\n`);
}

if (isEntry(process.argv[1], import.meta.url)) await packRelease(resolve(process.argv[2] ?? "release"));
