export interface SocialSection {
  /** The posts of the last 30 days. */
  performance: readonly SocialPostFigures[];
  scheduled?: readonly ScheduledPost[];
}

export interface SocialPostFigures {
  /** The tail of its role's id: "instagram", "facebook_group". */
  channel: string;
  excerpt: string;
  published_at: string;
  /** Video platforms report `views` in its place. */
  impressions?: number;
  views?: number;
  likes?: number;
  comments?: number;
  new_followers?: number;
}

export interface ScheduledPost {
  channel: string;
  excerpt: string;
  scheduled_at: string;
}
