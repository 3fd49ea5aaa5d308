import type { JsonValue } from "@quorvane-ai/kiv-util-values";

type Scalar = string | number | boolean | null;

interface Annotations {
  readonly description?: string;
  readonly title?: string;
  readonly default?: JsonValue;
  readonly examples?: readonly JsonValue[];
}

/** For a property: whether the object has to have it. */
interface Node extends Annotations {
  readonly required?: boolean;
}

interface ScalarSpec extends Node {
  readonly type: "string" | "number" | "integer" | "boolean" | "null";
  readonly enum?: readonly Scalar[];
  readonly const?: Scalar;
}

interface ArraySpec extends Node {
  readonly type: "array";
  readonly items?: SchemaSpec;
}

interface ObjectSpec extends Annotations {
  readonly type: "object";
  readonly properties?: PropertySpecs;
  /** A list names the properties that have to be there; true or false is about the object itself, as a property. */
  readonly required?: boolean | readonly string[];
  readonly additionalProperties?: boolean;
}

interface OneOfSpec extends Node {
  readonly oneOf: readonly SchemaSpec[];
}

/** Any JSON value. */
interface JsonSpec extends Node {
  readonly type: "json";
}

/** A schema as authors of tools write it. */
export type SchemaSpec = ScalarSpec | ArraySpec | ObjectSpec | OneOfSpec | JsonSpec;

export interface PropertySpecs {
  readonly [name: string]: SchemaSpec;
}

/** The arguments of a tool: by name, or as the schema of an object. */
export type ParameterSpec = PropertySpecs | ObjectSpec;

/** The values that a schema admits. */
export type ValueOf<Spec> = [SchemaSpec] extends [Spec] ? JsonValue : ValueOfNode<Spec>;

type ValueOfNode<Spec> = Spec extends { readonly const: infer Value }
  ? Value
  : Spec extends { readonly enum: readonly (infer Value)[] }
    ? Value
    : Spec extends { readonly oneOf: readonly (infer Member)[] }
      ? ValueOf<Member>
      : Spec extends { readonly type: infer Type }
        ? ValueOfType<Type, Spec>
        : JsonValue;

export type ArgumentsOf<Spec> = Spec extends ObjectSpec ? ValueOf<Spec> : PropertyValues<Spec, RequiredFlags<Spec>>;

type ValueOfType<Type, Spec> = Type extends "string"
  ? string
  : Type extends "number" | "integer"
    ? number
    : Type extends "boolean"
      ? boolean
      : Type extends "null"
        ? null
        : Type extends "array"
          ? readonly (Spec extends { readonly items: infer Items } ? ValueOf<Items> : JsonValue)[]
          : Type extends "object"
            ? ValueOfObject<Spec>
            : JsonValue;

type ValueOfObject<Spec> = Spec extends { readonly properties: infer Properties }
  ? PropertyValues<Properties, RequiredFlags<Properties> | ListedNames<Spec>>
  : Readonly<Record<string, JsonValue>>;

type ListedNames<Spec> = Spec extends { readonly required: readonly (infer Name)[] } ? Name : never;

type RequiredFlags<Properties> = {
  [Name in keyof Properties]: Properties[Name] extends { readonly required: true } ? Name : never;
}[keyof Properties];

type PropertyValues<Properties, Required> = Flat<
  { readonly [Name in keyof Properties as Name extends Required ? Name : never]: ValueOf<Properties[Name]> } & {
    readonly [Name in keyof Properties as Name extends Required ? never : Name]?: ValueOf<Properties[Name]>;
  }
>;

type Flat<T> = { [Name in keyof T]: T[Name] };
