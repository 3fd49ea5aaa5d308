/** What the last checks of the storefront found. */
export interface SiteSection {
  tech_issues?: readonly TechIssue[];
  drift?: readonly PageDrift[];
}

export interface TechIssue {
  area: string;
  severity: string;
  title: string;
  /** The role that can mend it. */
  owner: string;
}

/** Something on a watched page is no longer as it was. */
export interface PageDrift {
  url: string;
  page_kind: string;
  severity: string;
  title: string;
  /** What set off the check. */
  trigger: string;
  at: string;
}
