import { join } from "node:path";
import { ApiError } from "@plenvaro/api";
import type { BroughtHome } from "@plenvaro/api/routes/cloud/hosting";
import { messageOf } from "@quorvane-ai/kiv-error";
import type { Brand } from "../assembly/brand.ts";
import { askCloud, type CloudLink, requireCloudLink } from "../assembly/cloud-link.ts";
import { BackupError, backupDirOf, exportSourceOf } from "../backup/index.ts";
import { packageForCloud, receivePackage, TRANSFER_TIMEOUT_MS } from "./packages.ts";

/** Where at the cloud a package goes or comes from, and how it is named in the backup directory. */
interface Transfer {
  path: string;
  series: string;
  /** The first sentence of a failure. */
  failure: string;
}

/** Carries one brand's packages to the cloud and back, one at a time. They stay in the backup directory. */
export class CloudCopies {
  private readonly brand: Brand;
  private isBusy = false;

  constructor(brand: Brand) {
    this.brand = brand;
  }

  send({ path, series, failure }: Transfer, method: "POST" | "PUT"): Promise<{ response: Response; bytes: number }> {
    const { server, id, disposal: signal } = this.brand;
    return this.alone(async (link) => {
      const body = await packageForCloud({ ...exportSourceOf(server), signal }, id, this.pathOf(series)).catch(
        (error: unknown) => {
          throw error instanceof BackupError
            ? new ApiError("provider_unavailable", error.message, { cause: error })
            : error;
        },
      );
      const response = await askCloud(link, path, { method, body, timeoutMs: TRANSFER_TIMEOUT_MS, signal }, failure);
      return { response, bytes: body.size };
    });
  }

  /** When it succeeds, the package is whole and the cloud's copy can be given up. */
  fetch({ path, series, failure }: Transfer): Promise<BroughtHome> {
    const { server, id: workspace_id, disposal: signal } = this.brand;
    return this.alone(async (link) => {
      const out = this.pathOf(series);
      const response = await askCloud(link, path, { timeoutMs: TRANSFER_TIMEOUT_MS, signal }, failure);
      try {
        const bytes = await receivePackage(response, { out, dataDir: server.directory, workspace_id });
        return { out, bytes, next: nextStep(out) };
      } catch (error) {
        throw new ApiError("provider_error", `${failure}${messageOf(error)}`, { cause: error });
      }
    });
  }

  private async alone<Result>(work: (link: CloudLink) => Promise<Result>): Promise<Result> {
    const link = requireCloudLink(this.brand);
    if (this.brand.server.mode === "memory") throw new ApiError("not_implemented", "这个服务进程没有数据目录");
    if (this.isBusy) throw new ApiError("conflict", "这个品牌正在和云端传数据，等它传完再试");
    this.isBusy = true;
    try {
      return await work(link);
    } finally {
      this.isBusy = false;
    }
  }

  private pathOf(series: string): string {
    const { env, directory, clock } = this.brand.server;
    return join(backupDirOf(env, directory), `${series}-${clock.now().replace(/[-:]/g, "").slice(0, 15)}.zip`);
  }
}

function nextStep(out: string): string {
  return `包已经落在 ${out}。停掉本机的服务进程，跑一次 \`plenvaro import ${out}\`，再把桌面壳切回"本机"——导入是对着没在跑的数据目录做的，不能在跑着的进程底下换库。`;
}
