import type { ImportView } from "@plenvaro/api";
import type { DecisionInput } from "@plenvaro/contracts";
import type { FactCard } from "@plenvaro/knowledge";
import { dataOf, type InProcessServer, type Person, until } from "@plenvaro/server/testing";
import { ZipFile } from "yazl";
import { knowledge } from "../../src/knowledge/feature.ts";

export const IMPORTS = "/v1/knowledge/imports";

export async function zipOf(files: Record<string, string | Buffer>): Promise<Buffer> {
  const zip = new ZipFile();
  for (const [path, content] of Object.entries(files)) zip.addBuffer(Buffer.from(content), path);
  zip.end();
  return Buffer.concat(await Array.fromAsync(zip.outputStream as AsyncIterable<Buffer>));
}

/** The least that is an XLSX workbook. */
export function workbookOf(rows: string[][]): Promise<Buffer> {
  const cells = (row: string[]) => row.map((text) => `<c t="inlineStr"><is><t>${text}</t></is></c>`).join("");
  return zipOf({
    "xl/workbook.xml": '<workbook><sheets><sheet name="问答" r:id="r1"/></sheets></workbook>',
    "xl/_rels/workbook.xml.rels": '<R><Relationship Id="r1" Type="x/worksheet" Target="worksheets/a.xml"/></R>',
    "xl/worksheets/a.xml": `<sheetData>${rows.map((row) => `<row>${cells(row)}</row>`).join("")}</sheetData>`,
  });
}

export async function sendFile(person: Person, to: "uploads" | "packs", name: string, content: string | Buffer) {
  const body = new FormData();
  body.set("file", new File([Buffer.from(content)], name));
  const answer = await person.fetch(`/v1/knowledge/${to}`, { method: "POST", body });
  const told = (await answer.json()) as {
    data?: { import_id?: string; imported?: number };
    error?: { message: string };
  };
  return { status: answer.status, ...told };
}

export async function finished(server: InProcessServer, id = "") {
  await server.waitForEvent("knowledge.import.finished", { subject: id });
  return dataOf(server.owner.get<ImportView & { faq: Record<string, unknown> }>(`${IMPORTS}/${id}`));
}

export async function importSheet(server: InProcessServer, person: Person, name: string, content: string | Buffer) {
  return finished(server, (await sendFile(person, "uploads", name, content)).data?.import_id);
}

export async function statements(person: Person, status = "active"): Promise<string[]> {
  const { items } = await dataOf(person.get<{ items: FactCard[] }>(`/v1/knowledge/cards?status=${status}`));
  return items.map(({ statement }) => statement).sort();
}

export function openCards(server: InProcessServer, kind: string) {
  const { cards } = server.inside.brands.forWorkspace(server.owner.workspace_id);
  return cards.list({ state: ["pending"] }).filter((card) => card.kind === kind);
}

/** The owner approves the open card of this kind. It returns once the decision has had its effect. */
export async function approve(server: InProcessServer, kind: string, choice: Partial<DecisionInput> = {}) {
  const { workspace_id, person_id } = server.owner;
  const brand = server.inside.brands.forWorkspace(workspace_id);
  const [card] = openCards(server, kind);
  const decision_token = card?.deliveries.find(({ to }) => to === person_id)?.decision_token ?? "";
  await brand.cards.decide(card?.id ?? "", person_id, {
    action: "approve",
    decision_token,
    via: "workstation",
    ...choice,
  });
  const { meta } = await brand.use(knowledge);
  await until(() => meta.get(`knowledge_decision:${workspace_id}:${card?.id}`) !== undefined);
}
