import { ApiError } from "@plenvaro/api";
import type { FeedbackPort } from "@plenvaro/api/routes/upkeep/feedback";
import { z } from "zod";
import type { Brand } from "../assembly/brand.ts";
import { askCloud, callCloud, cloudAnswerOf, cloudLinkOf, requireCloudLink } from "../assembly/cloud-link.ts";
import { redactorOf } from "../assembly/known-secrets.ts";
import { RELEASE } from "../assembly/release.ts";
import { formatClientErrorLine, scrubDiagnosticLine } from "./diagnostic-line.ts";
import type { ErrorRing } from "./error-ring.ts";

const NOT_SENT = "反馈没有交上去。";
const NOT_OPENED = "反馈页没有打开。";
const UPLOAD_TIMEOUT_MS = 60_000;

const Receipt = z.object({ data: z.object({ id: z.string() }) });
const OpenedPage = z.object({
  data: z.object({
    claim: z.string(),
    url: z.url({ protocol: /^https?$/ }),
    expires_at: z.iso.datetime({ offset: true }),
  }),
});

interface OpenPage {
  person_id: string;
  /** The cloud's handle of the page. */
  claim: string;
  expires_at: string;
  hasReplay: boolean;
}

/** One brand's feedback to the maker. Its open pages are short-lived, and kept in memory only. */
export function createFeedback(brand: Brand, errors: ErrorRing): FeedbackPort {
  const { server, clock, disposal: signal } = brand;
  let pages: OpenPage[] = [];

  const isOpen = ({ expires_at }: OpenPage) => Date.parse(expires_at) > Date.parse(clock.now());
  const newestPageOf = (person_id: string) => pages.findLast((page) => page.person_id === person_id && isOpen(page));

  const send = <Input extends { include_diagnostics: boolean }>(path: string, input: Input, failure: string) => {
    const { include_diagnostics, ...said } = input;
    const redact = redactorOf(server);
    const diagnostics = include_diagnostics && {
      server_version: RELEASE,
      platform: process.platform,
      errors: errors.lines().map((line) => scrubDiagnosticLine(line, redact)),
    };
    const json = { ...said, ...(diagnostics && { diagnostics }) };
    return askCloud(requireCloudLink(brand), path, { json, timeoutMs: UPLOAD_TIMEOUT_MS, signal }, failure);
  };

  /** Nothing when the cloud can't be reached. */
  const statusOfAttaching = async (claim: string, replay_session_id: string): Promise<number | undefined> => {
    const link = cloudLinkOf(brand);
    const call = { json: { claim, replay_session_id }, signal };
    const response = await (link && callCloud(link, "/v1/feedback/sessions/replay", call).catch(() => undefined));
    await response?.body?.cancel();
    return response?.status;
  };

  return {
    logClientError: (entry) => void process.stderr.write(`${formatClientErrorLine(entry)}\n`),
    async submit(_actor, input) {
      return (await cloudAnswerOf(await send("/v1/feedback", input, NOT_SENT), Receipt, NOT_SENT)).data;
    },
    async openPage({ person_id }, input) {
      const response = await send("/v1/feedback/sessions", input, NOT_OPENED);
      const { claim, url, expires_at } = (await cloudAnswerOf(response, OpenedPage, NOT_OPENED)).data;
      pages = [...pages.filter(isOpen), { person_id, claim, expires_at, hasReplay: false }];
      return { url, expires_at };
    },
    currentPage({ person_id }) {
      const page = newestPageOf(person_id);
      return page ? { expires_at: page.expires_at, replay_attached: page.hasReplay } : null;
    },
    async attachReplay({ person_id }, replay_session_id) {
      const page = newestPageOf(person_id);
      if (!page) throw new ApiError("conflict", "没有开着的反馈页，先点「反馈」再开录");
      const status = await statusOfAttaching(page.claim, replay_session_id);
      if (status !== 200) throw replayRefusal(status);
      page.hasReplay = true;
      return { attached: true };
    },
  };
}

function replayRefusal(status: number | undefined): ApiError {
  if (status === undefined || status >= 500 || status === 429) {
    return new ApiError("provider_unavailable", "连不上Plenvaro云，回放没能挂到反馈页上");
  }
  if (status === 404 || status === 410) return new ApiError("conflict", "这个反馈页已经交过或过期了");
  return new ApiError("invalid_input", "回放编号云上不收");
}
