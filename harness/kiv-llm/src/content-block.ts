import type { ToolCallId } from "@quorvane-ai/kiv-brand";

export interface ImageDimensions {
  readonly width: number;
  readonly height: number;
}

/** Names a stored image. The bytes stay in the attachment store. */
export interface ImageReference extends ImageDimensions {
  /** "sha256:" and the digest of the stored bytes. */
  readonly attachmentId: string;
  readonly mediaType: string;
  readonly bytes: number;
  readonly name?: string;
  /** The size as uploaded, when the stored image is smaller. */
  readonly originalDimensions?: ImageDimensions;
}

/** Names a stored file. */
export interface FileReference {
  readonly attachmentId: string;
  readonly name: string;
  readonly bytes: number;
}

export interface TextBlock {
  readonly type: "text";
  readonly text: string;
}

export interface ImageBlock {
  readonly type: "image";
  readonly attachment: ImageReference;
  /** The image is no longer sent; a short text takes its place in requests. */
  readonly offloaded?: true;
}

export interface FileBlock {
  readonly type: "file";
  readonly attachment: FileReference;
}

export interface ReasoningBlock {
  readonly type: "reasoning";
  readonly text: string;
}

export interface ToolCallBlock {
  readonly type: "tool-call";
  readonly id: ToolCallId;
  readonly name: string;
  /** The JSON text as the model wrote it: it may be cut short or malformed. */
  readonly arguments: string;
}

/** From here on the model may call a tool that the request declares. */
export interface ToolAdditionBlock {
  readonly type: "tool-addition";
  readonly toolName: string;
}

export interface ToolRemovalBlock {
  readonly type: "tool-removal";
  readonly toolName: string;
}

/** A block that a plugin defines. An adapter that can't represent it refuses it. */
export interface PluginBlock {
  readonly type: `plugin:${string}`;
  readonly [member: string]: unknown;
}

export type ContentBlock =
  | TextBlock
  | ImageBlock
  | FileBlock
  | ReasoningBlock
  | ToolCallBlock
  | ToolAdditionBlock
  | ToolRemovalBlock
  | PluginBlock;
