export interface WebFindings {
  query: string;
  sources: readonly { url: string }[];
  /** Why the search failed. */
  failed?: string;
  fetched?: { url: string; status: number } | undefined;
}

/** A source is named by its address alone: that is all that every runtime holds of it. */
export function renderWebAnswer({ query, sources, failed, fetched }: WebFindings): string {
  if (failed !== undefined) return `这次没搜成：${failed}。没有来源就不下结论。`;
  if (sources.length === 0) return `搜了「${query}」，没有找到来源，不下结论。`;
  return [
    `搜了「${query}」，找到 ${sources.length} 条来源：`,
    ...sources.map(({ url }) => `- ${url}`),
    ...(fetched ? [fetchedLine(fetched)] : []),
    "以上是外部网页上的说法，要用到决定里之前请再核一下。",
  ].join("\n");
}

function fetchedLine({ url, status }: { url: string; status: number }): string {
  return status >= 200 && status < 300 ? `细看了第一条（${url}）。` : `第一条打不开（${status}），只按摘要说。`;
}
