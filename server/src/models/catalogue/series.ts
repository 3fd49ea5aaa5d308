export interface Series {
  /** The words of the name, without version and date. */
  key: string;
  /** Major first. */
  version: number[];
  /** 0 when the id has none. */
  date: number;
}

const PLAIN_VERSION = /^\d+(?:\.\d+)*$/;
const PREFIXED_VERSION = /^([a-z]+)(\d+(?:\.\d+)*)$/;
const SPLIT_DATE = /^(?:19|20)\d\d-\d\d-\d\d$/;

/** A version is the first run of version words: in "llama-3-70b-2", the 2 belongs to the name. */
export function seriesOf(model: string): Series {
  const id = model.toLowerCase();
  const words = id.split(/[-_\s]+/).filter(Boolean);
  const key: string[] = [];
  const version: number[] = [];
  let date = 0;
  let hasVersionEnded = false;
  for (let word = words.shift(); word !== undefined; word = words.shift()) {
    const isDate = /^\d{4,}$/.test(word);
    const [, prefix, digits] = (version.length === 0 && PREFIXED_VERSION.exec(word)) || [];
    if (!isDate && !hasVersionEnded && (digits !== undefined || PLAIN_VERSION.test(word))) {
      if (prefix) key.push(prefix);
      version.push(...(digits ?? word).split(".").map(Number));
      continue;
    }
    if (!isDate) key.push(word);
    else
      date = Number(SPLIT_DATE.test([word, words[0], words[1]].join("-")) ? word + words.splice(0, 2).join("") : word);
    hasVersionEnded = version.length > 0;
  }
  return { key: key.join("-") || id, version, date };
}

/** In input order. Of two that are equally new, the first stays. */
export function latestPerSeries(models: readonly string[]): string[] {
  const newest = new Map<string, { model: string; series: Series }>();
  for (const model of models) {
    const series = seriesOf(model);
    const kept = newest.get(series.key);
    if (!kept || isNewer(series, kept.series)) newest.set(series.key, { model, series });
  }
  const kept = new Set([...newest.values()].map(({ model }) => model));
  return [...new Set(models)].filter((model) => kept.has(model));
}

/** Without the series that their family, told by the first word of the name, has left behind by a major version. */
export function latestGeneration(models: readonly string[]): string[] {
  const latest = latestPerSeries(models).map((model) => {
    const { key, version } = seriesOf(model);
    return { model, family: key.split("-")[0], major: version[0] };
  });
  return latest
    .filter(
      ({ family, major = Infinity }) => !latest.some((other) => other.family === family && (other.major ?? 0) > major),
    )
    .map(({ model }) => model);
}

function isNewer(one: Series, other: Series): boolean {
  for (let place = 0; place < Math.max(one.version.length, other.version.length); place += 1) {
    const ahead = (one.version[place] ?? 0) - (other.version[place] ?? 0);
    if (ahead !== 0) return ahead > 0;
  }
  return one.date > other.date;
}
