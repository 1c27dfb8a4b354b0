// The maker's web site, where a build names one.

export const WEBSITE: string = import.meta.env.OSTREL_BUILD_WEBSITE ?? '';

/** Without a site the bare path, which the main process opens at the service. */
export const onWebsite = (page: string): string => (WEBSITE ? new URL(page, WEBSITE).href : page);
