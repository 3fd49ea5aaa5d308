/** One line under a person's bell. */
export interface Notification {
  workspace_id: string;
  person_id: string;
  /** "alert", "task", "reminder", "credits", "team", or one of the sender's own. */
  category: string;
  text: string;
  /** The workstation path that it opens. */
  href?: string;
  /** A second one for the same person with this key takes the place of the first. */
  key: string;
  urgent?: true;
}
