// The request members of the main window's bridge object, by subject. A member is named after its channel
// and only shapes its arguments: what they mean is tested by the handler.

import type { BridgeKit } from './bridge-kit.ts';
import { type ArgumentField, memberMakers } from './bridge-members.ts';
import type { CaptureMode } from './capture.ts';
import type { StartOptions } from './requests/capture.ts';
import type { SeenProcess } from './requests/review.ts';
import type { BlurScope, StepBlurOp } from './requests/step-blur.ts';

/**
 * Who signs a piece of work. Both fields may be missing, as a profile need not be filled in.
 */
interface Signer {
  author?: string;
  department?: string;
}

/**
 * Without a profile this gives `{}`, so spreading it adds no keys to the message. With one, just
 * these two fields are copied and the rest of the profile stays on the page; a field that isn't
 * filled in is then present as undefined.
 */
const signedBy = (profile?: Signer | null) =>
  profile ? { author: profile.author, department: profile.department } : {};

import type { NewVersionChoice } from './requests/versions.ts';

/**
 * The three makers differ in what they do with the arguments. `bare` drops them, so a click event
 * handed to `menubarTrigger` isn't sent. `passes` sends them in place, as `eulaAccept('3',
 * '2026')` does. `packs` folds them into one record under the listed names: `favoritesAdd('a/b')`
 * sends `{ rel: 'a/b' }`.
 */
function shellMembers(kit: BridgeKit) {
  const { bare, packs, passes } = memberMakers(kit);
  return {
    apiHealth: bare('api-health'),
    prefsGet: bare('prefs-get'),
    prefsSave: passes('prefs-save'),
    favoritesList: bare('favorites-list'),
    favoritesAdd: packs('favorites-add', 'rel'),
    favoritesRemove: packs('favorites-remove', 'rel'),
    eulaGetAcceptance: bare('eula-get-acceptance'),
    eulaAccept: passes('eula-accept'),
    getShortcuts: bare('get-shortcuts'),
    updateShortcuts: passes('update-shortcuts'),
    setLoginItem: packs('set-login-item', 'openAtLogin'),
    getLoginItem: bare('get-login-item'),
    getAppVersion: bare('get-app-version'),
    getLanguages: bare('get-languages'),
    brandingSetLogo: packs('branding-set-logo', 'bytes'),
    brandingClearLogo: bare('branding-clear-logo'),
    openExternal: passes('open-external'),
    menubarTrigger: bare('menubar-trigger'),
    checkForUpdates: bare('updates-check'),
    downloadUpdate: bare('updates-download'),
    installUpdate: bare('updates-install'),
    setUpdateChannel: passes('updates-set-channel'),
    titleBarSetTheme: packs('titlebar-set-theme', 'theme'),
  };
}

/**
 * The names given to `packs` are matched by position, so their order is the order of the member's
 * parameters. `folderMove('a', 'b')` sends `{ rel: 'a', destParentRel: 'b' }`; swapping the names
 * would swap source and target for callers that stay as they are.
 */
function libraryMembers(kit: BridgeKit) {
  const { bare, packs, passes } = memberMakers(kit);
  return {
    storageGetLocation: bare('storage-get-location'),
    storageChangeLocation: bare('storage-change-location'),
    libraryIdentityGet: bare('library-identity-get'),
    libraryCapabilitiesGet: bare('library-capabilities-get'),
    libraryMarkerDownloadCancel: bare('library-marker-download-cancel'),
    libraryMoveCancel: bare('library-move-cancel'),
    libraryFollowMove: bare('library-follow-move'),
    libraryStayHere: bare('library-stay-here'),

    libraryList: bare('library-list'),
    folderCreate: packs('folder-create', 'parentRel', 'name'),
    folderRename: packs('folder-rename', 'rel', 'newName'),
    folderDelete: packs('folder-delete', 'rel'),
    folderSetActive: packs('folder-set-active', 'rel'),
    folderMove: packs('folder-move', 'rel', 'destParentRel'),
    docMove: packs('doc-move', 'slug', 'destRel'),
    processSave: passes('process-save'),
    processMove: packs('process-move', 'id', 'slug', 'folderRel', 'destRel'),
    processDelete: packs('process-delete', 'id', 'slug', 'folderRel'),
    processOpen: packs('process-open', 'id', 'slug', 'folderRel'),
    processOpenCancel: passes('process-open-cancel'),
    processUpdate: passes('process-update'),
    processContaining: packs('process-containing', 'lineageId'),
    processExportSignoff: passes('process-export-signoff'),
    libraryKeepDownloadedNote: bare('library-keep-downloaded-note'),
  };
}

/**
 * Members are written out where a record needs a default, a conversion, a renamed key or one that
 * may be left out. The others come from the makers.
 */
function documentMembers(kit: BridgeKit) {
  const { ask, packs, passes } = memberMakers(kit);
  return {
    // Just a literal true asks for a stale copy. `{ allowStale: 'true' }` sends the slug alone,
    // and further options are dropped, so the handler sees either no options or exactly `{
    // allowStale: true }`.
    documentLoad: (slug: string, opts?: { allowStale?: boolean }) =>
      opts?.allowStale === true ? ask('document-load', slug, { allowStale: true }) : ask('document-load', slug),
    documentLoadCancel: passes('document-load-cancel'),
    documentOpenPath: passes('document-open-path'),
    // `finalize` is turned into a boolean: left out it is false, and 'yes' gives true. `basedOn`
    // is added only when it has content, so `documentSave('id', {})` sends `{ slug: 'id', data:
    // {}, finalize: false }` with no such key, not one set to undefined or null.
    documentSave: (
      slug: string,
      data: ArgumentField<'document-save', 'data'>,
      finalize?: boolean,
      basedOn?: string | null,
    ) => ask('document-save', { slug, data, finalize: Boolean(finalize), ...(basedOn ? { basedOn } : {}) }),
    documentDelete: passes('document-delete'),
    documentEditBegin: packs('document-edit-begin', 'slug'),
    documentEditEnd: packs('document-edit-end', 'slug'),
    // `check` is sent even when the caller leaves it out, then as false, so the handler need not
    // tell missing from false.
    documentEditCancel: (slug: string, check?: boolean) => ask('document-edit-cancel', { slug, check: Boolean(check) }),
    documentDiscardBlank: passes('document-discard-blank'),

    documentMergeContent: passes('document-merge-content'),

    exportPdf: passes('export-pdf'),
    exportDocx: passes('export-docx'),
    exportMarkdown: passes('export-markdown'),
    exportCancel: passes('export-cancel'),
    // Seven positional arguments become one record, so their order matters to callers but not to
    // the handler. `versionId` travels as `version_id`, with null for a missing or empty one, and
    // `openFolder` is false unless asked for. `lang`, `template`, `hints` and `includeChangelog`
    // go as they came, undefined included, so choosing a default for them is left to the other
    // side.
    documentExportHtml: (
      slug: string,
      lang?: string,
      template?: string,
      hints?: boolean,
      includeChangelog?: boolean,
      versionId?: string | null,
      openFolder?: boolean,
    ) =>
      ask('document-export-html', {
        slug,
        lang,
        template,
        hints,
        includeChangelog,
        version_id: versionId || null,
        openFolder: Boolean(openFolder),
      }),
    popoutOpen: packs('popout-open', 'id', 'doc', 'versionId', 'theme'),
    popoutSetTheme: packs('popout-set-theme', 'theme'),
  };
}

/**
 * Most members here name their document by `token`, where the document members above use `slug`;
 * the two are not interchangeable in a record. Keys such as `version_kind` keep the channel's
 * spelling, even where the page's own name differs.
 */
function versionMembers(kit: BridgeKit) {
  const { ask, bare, packs, passes } = memberMakers(kit);
  return {
    // Takes one object rather than positions. The four fields are picked one by one, which renames
    // `versionKind` to `version_kind` and leaves out whatever else the object holds.
    documentCommitVersion: ({ token, versionKind, origin, author }: NewVersionChoice & { token: string }) =>
      ask('document-commit-version', { token, version_kind: versionKind, origin, author }),
    // The two flags are treated differently: `aiChangelog` is converted to a boolean, while
    // `onlyText` only falls back to false when it is undefined and otherwise goes as given.
    // `documentFinalizeVersion('t')` sends `{ token: 't', aiChangelog: false, onlyText: false }`.
    documentFinalizeVersion: (token: string, aiChangelog?: boolean, onlyText = false) =>
      ask('document-finalize-version', { token, aiChangelog: Boolean(aiChangelog), onlyText }),
    documentUpdateChangelog: passes('document-update-changelog'),
    documentRevertToVersion: packs(
      'document-revert-to-version',
      'token',
      'versionId',
      'version_kind',
      'version',
      'author',
    ),
    documentLoadVersion: packs('document-load-version', 'token', 'versionId'),
    lineageHistory: passes('lineage-history'),
    versionDelete: packs('version-delete', 'token', 'versionId'),
    versionDeleteCurrent: packs('version-delete-current', 'token'),
    lineageMerge: packs('lineage-merge', 'keeperId', 'otherId', 'by'),
    // The key is sent in either case, with null for a missing or empty id. This differs from
    // `basedOn` in `documentSave`, which is left out.
    lineageUnmerge: (token: string, consumedLineageId?: string | null) =>
      ask('lineage-unmerge', { token, consumedLineageId: consumedLineageId || null }),
    lineageSplit: packs('lineage-split', 'token', 'versionId', 'title'),

    engineShadowStatus: bare('engine-shadow-status'),
  };
}

/**
 * Two families share this group: the capture session with its frames and builds, and the step blur
 * editor. The blur members carry a `scope` that says whose pictures are meant, either given by the
 * page or fixed to 'capture'.
 */
function captureMembers(kit: BridgeKit) {
  const { ask, bare, packs, passes } = memberMakers(kit);
  return {
    // Options left out become `{}`, so this message has a mode and a record each time.
    // `startSession` on the capture bridge instead leaves its record out.
    captureStart: (mode: CaptureMode, opts: StartOptions = {}) => ask('capture-start', mode, opts),
    captureStop: bare('capture-stop'),
    captureDiscard: bare('capture-discard'),
    captureDeclineBackup: bare('capture-decline-backup'),
    captureStatus: bare('capture-status'),
    captureRestoreBackup: bare('capture-restore-backup'),
    captureResume: bare('capture-resume'),
    captureFrameDelete: passes('capture-frame-delete'),
    captureFrameReorder: passes('capture-frame-reorder'),
    captureModeSet: passes('capture-mode-set'),
    captureFrameAnnotate: passes('capture-frame-annotate'),
    captureKeepTyped: passes('capture-keep-typed'),
    captureFrameSetCrop: passes('capture-frame-set-crop'),
    captureSubmit: passes('capture-submit'),
    captureBuildManual: passes('capture-build-manual'),
    captureBuildMixed: passes('capture-build-mixed'),
    captureBuildCancel: passes('capture-build-cancel'),
    picturePrepare: passes('picture-prepare'),
    captureText: passes('capture-text'),
    captureUpload: passes('capture-upload'),
    captureUploadImages: passes('capture-upload-images'),
    documentCreateBlank: passes('document-create-blank'),

    stepBlurOpen: packs('step-blur-open', 'scope', 'sop'),
    stepBlurPhotos: packs('step-blur-photos', 'scope', 'photos', 'sop'),
    stepBlurState: packs('step-blur-state', 'scope'),
    // `scope` is spread last so that the first argument decides. An `op` of `{ scope: 'capture',
    // op: 'undo' }` sent for 'doc' arrives as `{ scope: 'doc', op: 'undo' }`; in the other order,
    // a scope left inside the operation would redirect it.
    stepBlurOp: (scope: BlurScope, op: StepBlurOp) => ask('step-blur-op', { ...op, scope }),
    stepBlurPreview: packs('step-blur-preview', 'scope', 'key'),
    stepBlurBake: packs('step-blur-bake', 'scope', 'anyway'),
    // Applies to the capture alone, so the page gives no scope. Options may be missing or null,
    // and `reread` is then false.
    stepBlurGate: (o?: { reread?: boolean }) => ask('step-blur-gate', { scope: 'capture', reread: Boolean(o?.reread) }),
    // Takes no scope from the page: what is discarded belongs to the capture, whatever arguments
    // come along.
    stepBlurDiscardLost: () => ask('step-blur-discard-lost', { scope: 'capture' }),
    stepBlurClose: packs('step-blur-close', 'scope', 'cancelled'),
  };
}

/**
 * Requests in this group carry either nothing or a single record, so a handler here can read its
 * fields by name. Two members are written out because they fix or test a value themselves.
 */
function accountMembers(kit: BridgeKit) {
  const { ask, bare, packs } = memberMakers(kit);
  return {
    authCheck: bare('auth-check'),
    authLogin: packs('auth-login', 'email', 'password'),
    authSignup: packs('auth-signup', 'email', 'password', 'referralCode'),
    authLogout: bare('auth-logout'),
    authVerifyEmail: packs('auth-verify-email', 'email', 'code'),
    authResendVerification: packs('auth-resend-verification', 'email'),
    authWaitingLetter: packs('auth-waiting-letter', 'email', 'kind'),
    authRequestPasswordReset: packs('auth-request-password-reset', 'email'),
    authResetPassword: packs('auth-reset-password', 'token', 'newPassword'),
    authChangePassword: packs('auth-change-password', 'currentPassword', 'newPassword'),
    authUpdateProfile: packs('auth-update-profile', 'displayName', 'department'),
    authSignOutOthers: bare('auth-sign-out-others'),
    authSignOutEverywhere: bare('auth-sign-out-everywhere'),
    termsAccept: bare('terms-accept'),
    boardListPublic: bare('board-list-public'),
    boardSubmit: packs('board-submit', 'text'),
    boardVote: packs('board-vote', 'id'),
    invitesMine: bare('invites-mine'),
    inviteAccept: packs('invite-accept', 'id'),
    inviteDecline: packs('invite-decline', 'id'),
    orgsList: bare('orgs-list'),
    orgsSelect: packs('orgs-select', 'orgId'),
    orgLeave: packs('org-leave', 'orgId'),
    orgLibrariesList: packs('org-libraries-list', 'orgId'),
    orgLibrariesOpen: packs('org-libraries-open', 'orgId', 'libraryId'),
    orgLibrariesAdd: packs('org-libraries-add', 'orgId', 'source'),
    // Shares its channel with `orgLibrariesAdd` and is told apart by the fixed `source: 'new'`. It
    // also sends `name` and `placeId`, which `orgLibrariesAdd` has no parameters for, so a change
    // to that channel's record touches both members.
    libraryNewCreate: (orgId: string, name: string, placeId: string) =>
      ask('org-libraries-add', { orgId, source: 'new', name, placeId }),
    orgLibrariesUnlink: packs('org-libraries-unlink', 'libraryId'),
    orgLibrariesRemoveInfo: packs('org-libraries-remove-info', 'libraryId'),
    orgLibrariesRemove: packs('org-libraries-remove', 'libraryId', 'confirm'),
    orgLibrariesForget: packs('org-libraries-forget', 'libraryId'),
    libraryAccessInfo: bare('library-access-info'),
    libraryNewPlaces: packs('library-new-places', 'orgId'),
    libraryNewPick: bare('library-new-pick'),
    libraryNewPreview: packs('library-new-preview', 'name', 'placeId'),
    libraryDownloadStatus: bare('library-download-status'),
    // Compares with true instead of converting, unlike `finalize` in `documentSave`. `'yes'`, or a
    // click event when the member is used directly as a handler, counts as not confirmed: the
    // message then holds `{ confirmed: false }`.
    libraryDownloadStart: (confirmed?: boolean) => ask('library-download-start', { confirmed: confirmed === true }),
    libraryDownloadCancel: bare('library-download-cancel'),
    libraryProofGet: bare('library-proof-get'),
    libraryProofChoose: packs('library-proof-choose', 'libraryId', 'key'),
    libraryProofReset: packs('library-proof-reset', 'libraryId', 'password'),
  };
}

/**
 * Three subjects meet here: proposals, addressed by `token`; arrivals and arrived processes,
 * addressed by `id`; and duplicates, whose members shape nothing and hand their arguments on.
 */
function reviewMembers(kit: BridgeKit) {
  const { ask, bare, packs, passes } = memberMakers(kit);
  return {
    documentPublishVersion: packs('document-publish-version', 'token', 'expectUpdatedAt'),
    documentDiscardProposal: packs('document-discard-proposal', 'token'),
    arrivalsStatus: bare('arrivals-status'),
    arrivalsList: bare('arrivals-list'),
    arrivalsThumb: packs('arrivals-thumb', 'id', 'stepId'),
    // `seen` is the update mark the user was looking at, and it is sent as `expectUpdatedAt` only
    // when it is text. `('id', 5)` and `('id', null)` both send `{ id: 'id' }`. An empty string is
    // still text and is sent, as the test is for the type and not for content.
    arrivalsAdmit: (id: string, seen?: string | null) =>
      ask('arrivals-admit', typeof seen === 'string' ? { id, expectUpdatedAt: seen } : { id }),
    arrivalsDiscard: packs('arrivals-discard', 'id'),
    // Here `seen` is a whole record rather than a text, passed on unopened under its own name.
    // Without it the key is missing, so the handler can tell "nothing seen" from a record.
    arrivalsProcessAdmit: (id: string, seen?: SeenProcess) =>
      ask('arrivals-process-admit', seen ? { id, seen } : { id }),
    arrivalsProcessOpen: packs('arrivals-process-open', 'id'),
    arrivalsProcessUpdate: passes('arrivals-process-update'),
    arrivalsProcessThumb: packs('arrivals-process-thumb', 'id', 'index'),
    arrivalsProcessRemoveMember: packs('arrivals-process-remove-member', 'id', 'docId'),
    arrivalsProcessUngroup: packs('arrivals-process-ungroup', 'id'),
    // The signature lies flat beside `ids` and `title`, not in a record of its own. With no
    // profile the message is just `{ ids, title }`.
    arrivalsProcessGroup: (ids: string[], title: string, profile?: Signer | null) =>
      ask('arrivals-process-group', { ids, title, ...signedBy(profile) }),

    dupFind: passes('dup-find'),
    dupKeepSeparate: passes('dup-keep-separate'),
    dupCrossReference: passes('dup-cross-reference'),
    dupUnlink: passes('dup-unlink'),
    dupRelated: passes('dup-related'),
    dupAudit: passes('dup-audit'),
    dupFlagged: passes('dup-flagged'),
    dupActivity: bare('dup-activity'),
    dupExplain: passes('dup-explain'),
  };
}

/**
 * Choosing a file and dropping one start the same import over one channel. The handler can tell
 * them apart by shape: `{ source: 'pick' }` has no path, and a dropped file has no source.
 */
function videoMembers(kit: BridgeKit) {
  const { ask, bare, packs, passes } = memberMakers(kit);
  return {
    videoImportStatus: bare('video-import-status'),
    // Sends no path, since the page has none to give before a file has been picked.
    videoImportPick: () => ask('video-import-start', { source: 'pick' }),
    // The path has to be looked up first, so the request goes out after this member has returned
    // its promise. A failed lookup becomes an empty path instead of a rejection: the request is
    // still sent, and the page gets the handler's answer like for other files.
    videoImportDropped: async (file: object) =>
      ask('video-import-start', { path: await kit.pathOfFile(file).catch(() => '') }),
    videoImportCancel: bare('video-import-cancel'),
    // `privacy` and `keepFaces` go exactly as given, with no conversion. The signature is spread
    // in last and adds keys only when there is a profile.
    videoImportGo: (hint: string, privacy: unknown, keepFaces: boolean, profile?: Signer | null) =>
      ask('video-import-go', { hint, privacy, keepFaces, ...signedBy(profile) }),
    videoImportPrivacyReview: bare('video-import-privacy-review'),
    videoImportPrivacyOp: passes('video-import-privacy-op'),
    // Both flags are sent as booleans even when the options are missing:
    // `videoImportPrivacyFrame(12)` sends `{ t: 12, sent: false, thumb: false }`.
    videoImportPrivacyFrame: (t: number, o?: { sent?: boolean; thumb?: boolean }) =>
      ask('video-import-privacy-frame', { t, sent: Boolean(o?.sent), thumb: Boolean(o?.thumb) }),
    videoImportPrivacyDone: bare('video-import-privacy-done'),
    videoImportRetry: bare('video-import-retry'),
    videoImportRetryDismiss: bare('video-import-retry-dismiss'),
    videoImportChoose: packs('video-import-choose', 'indices'),
    videoImportMore: packs('video-import-more', 'indices'),
    videoImportDismissRest: bare('video-import-dismiss-rest'),
  };
}

/**
 * Lays the eight groups flat in one object. A new group reaches the page only once it is spread
 * here, and its member names must be new, as a later group replaces an equal name without a word.
 * The bridge test notices a forgotten group when its channels are open to the main window but no
 * member reaches them.
 */
export function requestMembers(kit: BridgeKit) {
  return {
    ...shellMembers(kit),
    ...libraryMembers(kit),
    ...documentMembers(kit),
    ...versionMembers(kit),
    ...captureMembers(kit),
    ...accountMembers(kit),
    ...reviewMembers(kit),
    ...videoMembers(kit),
  };
}
