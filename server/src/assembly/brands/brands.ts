/*
 * Opens a brand when it is first asked for, keeps that one instance in a map and takes it down
 * again. `forWorkspace` checks the id with the identity service, then `openBrand` ties the brand's
 * files, secrets, events and lazily installed modules to one abort signal and one list of endings.
 * An entry leaves the map only after its disposal has ended.
 */
import { join } from "node:path";
import { ApiError } from "@plenvaro/api";
import { cards } from "../../cards/feature.ts";
import { brandSecrets } from "../../secrets/brand-secrets.ts";
import { storage } from "../../storage/feature.ts";
import { brandAnchor } from "./brand-anchor.ts";
import { brandBlobs } from "./brand-blobs.ts";
import { brandEvents } from "./brand-events.ts";
import type { Brand } from "../brand.ts";
import { EndingList } from "../endings.ts";
import type { Feature } from "../feature.ts";
import { declaredFiles, FileDirectory, makePrivateDirectory, type FileContext } from "../files.ts";
import { Installs } from "./installs.ts";
import { BRANDS_DIRECTORY } from "../own-files.ts";
import type { Brands, Endings, Server } from "../server.ts";

interface OpenBrand {
  brand: Brand;
  dispose(): Promise<void>;
}

/** The brands that are in use. The server is asked for late, since it holds this container itself. */
export class BrandContainer implements Brands {
  private readonly open = new Map<string, OpenBrand>();
  private readonly server: () => Server;
  private readonly sources: FileContext;
  private isClosed = false;

  constructor(server: () => Server, sources: FileContext) {
    this.server = server;
    this.sources = sources;
  }

  forWorkspace(workspace_id: string): Brand {
    const known = this.peek(workspace_id);
    if (known) return known;
    // Comes after the lookup, so work under way during shutdown still gets a brand that is open,
    // but can't open another.
    if (this.isClosed) throw new ApiError("provider_unavailable", "服务正在关闭");
    // Past this line the id is one that the server made, and can be part of a path.
    if (!this.server().identity.getWorkspace(workspace_id)) {
      throw new ApiError("not_found", `品牌不存在：${workspace_id}`);
    }
    const opened = openBrand(workspace_id, this.server(), this.sources);
    this.open.set(workspace_id, opened);
    return opened.brand;
  }

  peek(workspace_id: string): Brand | undefined {
    return this.open.get(workspace_id)?.brand;
  }

  ids(): string[] {
    const workspaces = this.server().identity.listWorkspaces();
    return workspaces.map(({ id }) => id);
  }

  /** The brand stays in the container meanwhile, so that nobody opens its files a second time. */
  async dispose(workspace_id: string): Promise<void> {
    const opened = this.open.get(workspace_id);
    await opened?.dispose();
    // Another caller may have waited for the same disposal and removed the entry, and the brand
    // may be open anew by now: that newer one has to stay.
    if (this.open.get(workspace_id) === opened) this.open.delete(workspace_id);
  }

  async close(): Promise<void> {
    // Set before the ids are listed, since a brand opened after that would be left out of the
    // disposal.
    this.isClosed = true;
    await Promise.all([...this.open.keys()].map((workspace_id) => this.dispose(workspace_id)));
  }
}

function openBrand(id: string, server: Server, sources: FileContext): OpenBrand {
  const { features, trace, report } = server;
  const directory =
    id === server.startup.workspace_id ? server.directory : join(server.directory, BRANDS_DIRECTORY, id);
  // The startup brand keeps its files in the server's directory itself, each other one in a
  // subdirectory named by its id.
  const files = new FileDirectory(makePrivateDirectory(directory), sources);
  const disposal = new AbortController();

  // Each install gets a brand object of its own: what a feature opens through it ends with that
  // feature's `endings`, and its `use` can refuse later features.
  const brandFor = (declarers: readonly Feature[], endings: Endings, use: Brand["use"]): Brand => ({
    id,
    server,
    clock: server.clock,
    halt: server.halt,
    disposal: disposal.signal,
    secrets: brandSecrets(server.secrets, id),
    blobs: brandBlobs(() => server.shared(storage).open(), id),
    events: brandEvents(server, id),
    // A getter, because `shared` throws until that feature has started, and a brand may be opened
    // before then.
    get cards() {
      return server.shared(cards).of(id);
    },
    anchor: () => brandAnchor(server, id),
    ...files.owner(declaredFiles(declarers).ofBrand, endings),
    onStop: (stop) => endings.onStop(stop),
    onClose: (close) => endings.onClose(close),
    use,
    peek: installs.peek,
  });
  const installs: Installs = new Installs({
    workspace_id: id,
    features,
    disposal: disposal.signal,
    trace,
    report,
    brandFor: (feature, endings, use) => brandFor([feature], endings, use),
  });

  // For what is opened from outside any install.
  const endings = new EndingList(`the brand ${id}`, report);
  // One that is under way still works with the modules before it, and has files open.
  endings.onStop(() => installs.settled());
  const dispose = async (): Promise<void> => {
    // First, so that no install begins from here on, and one under way fails at its next check
    // instead of becoming ready.
    disposal.abort();
    await Promise.all([installs.stop(), endings.stop()]);
    // Modules close before the brand's own endings, whose files they may still use.
    await installs.close();
    await endings.close();
  };
  let disposing: Promise<void> | undefined;
  // Callers that overlap share one disposal.
  return { brand: brandFor(features, endings, installs.use), dispose: () => (disposing ??= dispose()) };
}
