import type { JsonObject } from "../json.ts";

export const GENUI_LIMITS = {
  string: 2000,
  title: 120,
  /** Of a tool action's arguments, as compact JSON. */
  toolArgs: 2000,
  series: 6,
  points: 60,
  options: 20,
  tabs: 8,
  tableColumns: 12,
  tableRows: 100,
  depth: 4,
  nodes: 120,
  gridColumns: 4,
} as const;

export const CELL_TYPES = ["text", "number", "currency", "percent", "date", "badge"] as const;
export const CHART_KINDS = ["bar", "line", "pie"] as const;
export const MEDIA_TYPES = ["image", "audio", "video"] as const;
export const ASPECT_RATIOS = ["16:9", "4:3", "1:1", "9:16"] as const;

export type MediaType = (typeof MEDIA_TYPES)[number];

/** A view as `filterGenuiSpec` rebuilt it. */
export interface GenuiSpec {
  title?: string;
  items: GenuiNode[];
}

export type GenuiNode = (
  | TextNode
  | ContainerNode
  | TabsNode
  | InputNode
  | SecretNode
  | ChoiceNode
  | ButtonNode
  | MediaNode
  | GatedMediaNode
  | TableNode
  | ChartNode
) & {
  /** How many columns of a grid it takes. */
  span?: number;
};

export interface Acting {
  /** In its canonical form. Tool actions end in "#1", "#2", … in the order of the spec. */
  action?: string;
  args?: JsonObject;
}

export interface TextNode {
  type: "text";
  title?: string;
  /** Markdown. */
  body: string;
}

export interface ContainerNode {
  type: "card" | "row" | "grid";
  title?: string;
  body?: string;
  /** Of a grid. */
  columns?: number;
  items: GenuiNode[];
}

export interface TabsNode {
  type: "tabs";
  tabs: { label: string; items: GenuiNode[] }[];
}

export interface Question {
  id: string;
  label: string;
  placeholder?: string;
  required?: true;
}

export interface InputNode extends Question, Acting {
  type: "input" | "textarea";
  value?: string;
}

/** What is typed here never enters the chat. */
export interface SecretNode extends Question {
  type: "ws-secret";
}

export interface ChoiceNode extends Question, Acting {
  /** "checkbox" takes several of its options, the others one. */
  type: "select" | "radio" | "checkbox";
  options: string[];
}

export interface ButtonNode extends Acting {
  type: "button" | "submit";
  label: string;
}

export interface MediaNode {
  type: MediaType;
  src: string;
  alt?: string;
  poster?: string;
  loop?: true;
  muted?: true;
  aspectRatio?: (typeof ASPECT_RATIOS)[number];
}

/** Media of an unknown host. Loading it would tell that host what the address holds, so a person has to ask for it. */
export interface GatedMediaNode {
  type: "ws-media";
  media: MediaType;
  src: string;
  alt?: string;
  host: string;
}

export interface TableNode {
  type: "table";
  title?: string;
  columns: string[];
  rows: (string | number)[][];
  types?: (typeof CELL_TYPES)[number][];
  total?: true;
  export?: true;
  /** The ids of the fields that filter and sort the rows. */
  filter?: string;
  sortField?: string;
  filterColumn?: number;
  /** What each row unfolds to. */
  details?: (GenuiNode[] | null)[];
}

export interface ChartNode {
  type: "chart";
  kind: (typeof CHART_KINDS)[number];
  title?: string;
  unit?: string;
  series: { label: string; data: { label: string; value: number }[] }[];
}
