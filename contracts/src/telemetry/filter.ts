import { recordOf } from "../text/lenient.ts";
import {
  type PropertyRule,
  type PropertyRules,
  TELEMETRY_ALLOW_LISTS,
  type TelemetryAllowLists,
} from "./allow-lists.ts";

const CODE = /^[a-z][a-z\d_.:-]{0,63}$/;
/** A phone number, or the number of an order or a card. */
const LONG_DIGITS = /\d(?:[_.:-]?\d){5}/;
/** A page's pattern such as "/matters/:id": no query, and no segment that could be a record's id. */
const ROUTE = /^(?:\/|(?:\/:?[a-z][a-z_-]*\d?)+)$/;
const ERROR_NAME = /^(?:[A-Z][A-Za-z]{0,47})?(?:Error|Exception)$/;
const VERSION = /^\d{1,4}\.\d{1,4}\.\d{1,4}(?:-[a-z]{1,12}(?:\.\d{1,4})?)?$/;
const OPAQUE_ID = /^[\w-]{8,64}$/;

const LONGEST_ROUTE = 120;
const LONGEST_TESTID = 200;

type Properties = Record<string, unknown>;

export interface TelemetryFilter {
  passesRule: (rule: PropertyRule, value: unknown) => boolean;
  /** A known test id itself, or the template that it fills in. Senders reduce an id before it is checked. */
  telemetryTestidOf: (raw: unknown) => string | undefined;
  /** The properties that may leave, or nothing when the whole event is dropped. */
  sanitizeTelemetryProps: (event: string, props: unknown, options?: { replay?: boolean }) => Properties | undefined;
  sanitizeGa4Event: (name: string, params: unknown) => { name: string; params: Properties } | undefined;
}

export const { passesRule, telemetryTestidOf, sanitizeTelemetryProps, sanitizeGa4Event } =
  createTelemetryFilter(TELEMETRY_ALLOW_LISTS);

/** Lets through what the lists name, in the form that they name, and nothing else. */
export function createTelemetryFilter(lists: TelemetryAllowLists): TelemetryFilter {
  const events = new Map(Object.entries(lists.events));
  let reduce: ((testid: string) => string | undefined) | undefined;

  const reduced = (raw: unknown) => {
    if (typeof raw !== "string" || !raw || raw.length > LONGEST_TESTID) return undefined;
    reduce ??= testidReducer(lists);
    return reduce(raw);
  };
  const passes = (rule: PropertyRule, value: unknown) =>
    recordOf(rule).kind === "testid" ? value !== undefined && reduced(value) === value : hasForm(rule, value);
  const allowed = (rules: PropertyRules, props: unknown): Properties =>
    pick(
      props,
      Object.entries(rules).flatMap(([name, rule]) => (passes(rule, recordOf(props)[name]) ? [name] : [])),
    );

  return {
    passesRule: passes,
    telemetryTestidOf: reduced,
    sanitizeTelemetryProps(event, props, options) {
      if (event === "$snapshot") {
        return options?.replay === true ? { ...pick(props, lists.replay), ...allowed(lists.client, props) } : undefined;
      }
      const own = events.get(event);
      if (!own) return undefined;
      const kept = allowed({ ...lists.client, ...lists.common, ...own }, props);
      return event === "$autocapture" && kept.testid === undefined ? undefined : kept;
    },
    sanitizeGa4Event: (name, params) =>
      lists.ga4Events.includes(name) ? { name, params: allowed(lists.ga4Params, params) } : undefined,
  };
}

function hasForm(rule: PropertyRule, value: unknown): boolean {
  const { kind, max, values } = recordOf(rule);
  if (kind === "bool") return typeof value === "boolean";
  if (kind === "int")
    return (
      typeof value === "number" && typeof max === "number" && Number.isInteger(value) && value >= 0 && value <= max
    );
  if (typeof value !== "string") return false;
  switch (kind) {
    case "enum":
      return Array.isArray(values) && values.includes(value);
    case "code":
      return CODE.test(value) && !LONG_DIGITS.test(value);
    case "route":
      return value.length <= LONGEST_ROUTE && ROUTE.test(value);
    case "error_name":
      return ERROR_NAME.test(value);
    case "version":
      return VERSION.test(value);
    case "opaque_id":
      return OPAQUE_ID.test(value) && /[a-z]/i.test(value);
    default:
      return false;
  }
}

function testidReducer({ testids, testidTemplates }: TelemetryAllowLists): (testid: string) => string | undefined {
  const known = new Set([...testids, ...testidTemplates]);
  const templates = testidTemplates.map((template) => {
    const fixedParts = template.split(":x").map((part) => RegExp.escape(part));
    return { template, pattern: new RegExp(`^${fixedParts.join(".+?")}$`, "s") };
  });
  return (testid) => (known.has(testid) ? testid : templates.find(({ pattern }) => pattern.test(testid))?.template);
}

function pick(props: unknown, names: readonly string[]): Properties {
  const given = recordOf(props);
  return Object.fromEntries(names.filter((name) => given[name] !== undefined).map((name) => [name, given[name]]));
}
