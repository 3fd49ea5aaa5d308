import type { Acting, ChartNode, GenuiNode, GenuiSpec, TableNode } from "./spec.ts";
import { definedOf, present } from "./values.ts";

/** What a number in the text stands for: a button, or an option of the question `field`. */
export interface GenuiChoice extends Acting {
  label: string;
  field?: string;
}

export interface PlainTextOptions {
  /** Each choice is appended here as it is numbered, so that several views in one message count on. */
  choices?: GenuiChoice[];
  tableRows?: number;
}

type Rendering = Required<PlainTextOptions>;

const TABLE_ROWS = 20;
const MEDIA_NAMES = { image: "图片", audio: "音频", video: "视频" } as const;

/** A filtered spec for a chat that shows only text. */
export function genuiToPlainText(spec: GenuiSpec, options: PlainTextOptions = {}): string {
  const { choices = [], tableRows = TABLE_ROWS } = options;
  return definedOf([spec.title, ...linesOfAll(spec.items, { choices, tableRows })]).join("\n");
}

function linesOfAll(nodes: GenuiNode[], rendering: Rendering): string[] {
  return nodes.flatMap((node) => definedOf(linesOf(node, rendering)));
}

function linesOf(node: GenuiNode, rendering: Rendering): (string | undefined)[] {
  const numbered = (choice: GenuiChoice): string => `${rendering.choices.push(choice)}. ${choice.label}`;
  switch (node.type) {
    case "text":
      return [node.title, node.body];
    case "card":
    case "row":
    case "grid":
      return [node.title, node.body, ...linesOfAll(node.items, rendering)];
    case "tabs":
      return node.tabs.flatMap(({ label, items }) => [`【${label}】`, ...linesOfAll(items, rendering)]);
    case "input":
    case "textarea":
      return [`${node.label}：${node.value ?? `（${node.placeholder ?? "直接回复"}）`}`];
    case "ws-secret":
      return [`${node.label}：请到工作台里填，不要发在聊天里`];
    case "select":
    case "radio":
    case "checkbox":
      return [
        `${node.label}${node.type === "checkbox" ? "（可多选）" : ""}：`,
        ...node.options.map((label) => numbered({ label, field: node.id })),
      ];
    case "button":
      return [numbered({ label: node.label, ...present({ action: node.action, args: node.args }) })];
    case "submit":
      // In a chat, answering is submitting.
      return [];
    case "image":
    case "audio":
    case "video":
      return [`［${MEDIA_NAMES[node.type]}］${node.alt ?? ""}${node.src.startsWith("/") ? "" : ` ${node.src}`}`];
    case "ws-media":
      // Without its address, which a chat program would fetch for a preview.
      return [`［${MEDIA_NAMES[node.media]}］${node.alt ?? ""}（来自 ${node.host}，请到工作台里看）`];
    case "table":
      return tableLines(node, rendering);
    case "chart":
      return chartLines(node);
  }
}

function tableLines({ title, columns, rows, details }: TableNode, rendering: Rendering): (string | undefined)[] {
  const shown = rows.slice(0, rendering.tableRows);
  const line = (cells: (string | number)[]): string => cells.join(" | ").replace(/\s+/g, " ").trim();
  return [
    title,
    line(columns),
    ...shown.flatMap((row, index) => [line(row), ...linesOfAll(details?.[index] ?? [], rendering)]),
    shown.length < rows.length ? `……还有 ${rows.length - shown.length} 行` : undefined,
  ];
}

function chartLines({ title, unit = "", series }: ChartNode): (string | undefined)[] {
  const line = ({ label, data }: ChartNode["series"][number]): string =>
    `${label}：${data.map((point) => `${point.label} ${point.value}${unit}`).join("、")}`;
  return [title, ...series.map(line)];
}
