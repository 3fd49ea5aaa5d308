import type { TestContext } from "node:test";
import type { CheckOutcomes } from "@plenvaro/api/routes/content/port";
import { readBundledSkill, type ResolvedSkill } from "@plenvaro/skills";
import type { ContentItem } from "@plenvaro/skills/content";
import { createPublisher } from "@plenvaro/skills/testing";
import { serveCloud } from "@plenvaro/stand-ins/cloud";
import { CLOUD_TOKEN_SECRET_ID } from "../../src/assembly/cloud-link.ts";
import { type Client, dataOf, startTestServer } from "../../src/testing/index.ts";

export const UPDATES = "/v1/content-updates";
export const CARE = "skill:customer-care";
const HEADING = "回信的结构";

export const careOf = (person: Client) => dataOf(person.get<ResolvedSkill>("/v1/skills/customer-care"));

/** What the section that the updates of these tests reword says for this person. */
export async function structureFor(person: Client): Promise<string | undefined> {
  return (await careOf(person)).sections.find(({ heading }) => heading === HEADING)?.body;
}

export async function rewordStructure(person: Client, body: string, tier = "personal"): Promise<void> {
  // The overlay names a section by its id, so that is looked up by the heading first. The base
  // version is fixed, so this belongs before any update is applied.
  const section_id = (await careOf(person)).sections.find(({ heading }) => heading === HEADING)?.id;
  const overlay = { tier, ops: [{ op: "replace", section_id, body }], base_version: "1.0.0", version: 0 };
  await dataOf(person.put("/v1/skills/customer-care/overlay", overlay));
}

/** A server, and the one local server that is its feed, its cloud and its help site. */
export async function startWithContent(t: TestContext) {
  const [cloud, publisher] = [await serveCloud(), createPublisher()];
  t.after(() => cloud.close());
  const server = await startTestServer(t, {
    env: {
      PLENVARO_CONTENT_KEYS: `test:${publisher.key.public_key}`,
      PLENVARO_CONTENT_FEED_URL: `${cloud.url}/feed/`,
      PLENVARO_CONTENT_MIRROR_REPO: `${cloud.url}/mirror`,
      PLENVARO_CLOUD_BASE_URL: cloud.url,
      PLENVARO_HELP_SITE_URL: cloud.url,
    },
  });
  const brand = () => server.inside.brands.forWorkspace(server.owner.workspace_id);
  let serial = 0;

  function publish(door: "feed" | "mirror" | "official", ...items: ContentItem[]) {
    // One counter serves all doors, so a later release has the higher serial wherever it is
    // published.
    serial += 1;
    // The release is returned as well, so a test can put it back later or serve an altered copy.
    return (cloud.content[door] = { ...publisher.publish({ serial, items }), blobs: publisher.blobs });
  }

  return {
    server,
    cloud,
    publisher,
    publish,
    brand,
    owner: server.owner,
    link: () => brand().secrets.put(CLOUD_TOKEN_SECRET_ID, { token: cloud.frame.link(brand().id) }),
    check: () => dataOf(server.owner.post<CheckOutcomes>(`${UPDATES}/check`, {})),
    // Pending cards only: one that has been decided no longer counts.
    openCards: (kind: string) =>
      brand()
        .cards.list({ state: ["pending"] })
        .filter((card) => card.kind === kind),
    // Takes the bundled skill and swaps the text between that heading and the next "#". By default
    // the text names the version, so "1.4.0" gives "第 1.4.0 版的写法。" and shows which release a
    // person sees.
    care: (version: string, structure = `第 ${version} 版的写法。`): ContentItem => {
      const markdown = readBundledSkill("customer-care").markdown.replace(
        /(## 回信的结构\n\n)[^#]+/,
        `$1${structure}\n\n`,
      );
      return publisher.item({ kind: "skill", name: "customer-care", version }, { "SKILL.md": markdown });
    },
  };
}
