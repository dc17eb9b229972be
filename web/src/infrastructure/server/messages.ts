/**
 * The messages that the session server pushes: from name to arguments, in the order of the line. The last arguments of a
 * line may be missing. Pairs are texts of the form name=value: `readPairs` splits them.
 */

/** A value that the server writes either as a text or as a number. */
export type Value = string | number;

export interface PipeMessages {
  // The session
  SetAllowedMessages: [...names: string[]];
  Initialize: [build?: string, username?: string, reloadInterval?: Value, extraInfo?: Value];
  LoginInProgress: [info: string];
  LoginSucceeded: [];
  /** The reasons "operator" and "buddies" name the part that failed; the code then tells why. */
  LoginFailed: [reason?: Value, code?: Value];
  EndSession: [reason?: string, seq?: Value, errno?: Value];
  /** The server lives. The next such message comes within so many seconds. Only the network layer hears it. */
  KeepAlive: [timeout: Value];
  /** The server's time in whole seconds since 1970 UTC, and its time zone. */
  SetSystemTime: [t: Value, tz?: string];

  // Settings of the server and of the user
  SetSystemPreferences: [...pairs: string[]];
  SetFeatureset: [...pairs: string[]];
  SetUserLanguage: [name: string, id: Value];
  SetUserTheme: [name: string, id: Value];
  AddPresenceFilterDefaults: [...pairs: string[]];
  SetFederatedServer: [...pairs: string[]];
  /** The endpoint and the password are pairs. */
  SetVideoProfile: [
    endpoint?: string,
    id?: Value,
    config?: string,
    password?: string,
    proxy?: string,
    realm?: string,
    registrar?: string,
    username?: string,
  ];
  SetUserPreferences: [...pairs: string[]];
  /** The prefixes for calls abroad and within the country, the country code, and then pairs of a pattern and its replacement. */
  InitPhoneParams: [intl?: Value, natl?: Value, country?: Value, ...rules: string[]];

  // Errors and warnings
  HandleError: [id: Value, source?: string, ...pairs: string[]];
  AddIMError: [callid: string, id: Value, data?: string];
  HandleInfo: [id: Value, callid?: string, ...pairs: string[]];

  // Conversations, calls and documents
  UpdateCall: [callid: string, ...pairs: string[]];
  UpdateCallLeg: [callid: string, particId: Value, id: Value, type: string, ...pairs: string[]];
  UpdateCallEnd: [callid: string];
  ConversationEnded: [callid: string];
  SetConversationPreferences: [callid: string, ...pairs: string[]];
  ModifyHistory: [method: string, ids?: string, start?: Value, end?: Value];
  UpdatePresentation: [
    callid: string,
    docsId: Value,
    serverName: string,
    id: Value,
    page: Value,
    pageName?: string,
    hasWhiteboard?: Value | boolean,
    updatedBy?: string,
    documentName?: string,
  ];
  AddDocument: [
    callid: string,
    type: string,
    docsId: Value,
    serverName: string,
    id: Value,
    name?: string,
    pages?: Value,
    status?: Value,
    errorCode?: Value,
    original?: Value,
  ];
  DeleteDocument: [callid: string, id: Value];
  UpdatePoll: [
    callid: string,
    pollID?: Value,
    questionNum?: Value,
    question?: string,
    creator?: string,
    name?: string,
    questions?: Value,
    voteData?: string,
  ];
  UpdateAnnotation: [callid: string, action: string, document?: Value, page?: Value, data?: string];

  // Instant messages and sharing
  AddIM: [
    callid: string,
    subject: string,
    from: string,
    fromAlias: string,
    to: string,
    message: string,
    isLeader?: Value | boolean,
    msgId?: Value,
    contentType?: string,
  ];
  IMIsTyping: [callid: string, from: string, typing: Value | boolean, userid?: string];
  AddIMAppSharing: [
    callId: string,
    param2: Value,
    userid: string,
    displayname: string,
    myUserId: string,
    server: string,
    sessionId: Value,
    AppSharedDisplayName?: string,
    param8?: Value,
  ];

  // Conferences, broadcasts and messages between clients
  UpdateConference: [type: string, xml: string];
  /** Vanity codes with ";" between them. */
  DeleteConference: [vanityList: string];
  UpdateBroadcast: [sessionId: Value, servername?: string];
  DeleteBroadcast: [sessionId: Value];
  UpdateDialLists: [action: string, groupId?: Value];
  /** The message is a JSON text. */
  ClientMessage: [from_user: string, from_alias: string, id: Value, message: string];

  // Buddies, presence and the local user
  AddGroup: [pName: string, pCollapsed?: Value | boolean];
  DeleteGroup: [pName: string];
  RenameGroup: [pName: string, pNewname: string];
  AddBuddy: [userid: string, alias?: string, group?: string, type?: string];
  DeleteBuddy: [userid: string, group?: string];
  NewBuddyRequest: [userid: string, type?: string];
  AddPresenceFilters: [pUser: string, ...pairs: string[]];
  UpdateBuddy: [userid: string, presence?: string, alias?: string, attributes?: string];
  UpdatePresence: [userid: string, ...pairs: string[]];
  UpdateBuddyData: [userid: string, source?: string, ...pairs: string[]];
  SetUserDataExternal: [source: string, ...pairs: string[]];
  SetAvatarBase: [baseUrl: string];
  AddAvatar: [id: Value, link: string];
  DeleteAvatar: [id: Value];
  SetPhoneNumber: [phone: Value];
  AddPhoneNumber: [id: Value, phone: Value, label?: string, locked?: Value, is_reg?: Value];
  ModifyPhoneNumber: [id: Value, phone: Value, label?: string, locked?: Value, is_reg?: Value];
  DeletePhoneNumber: [id: Value];
  AddLocation: [id: Value, label?: string, curDevice?: Value, ringDevice?: Value, customNumber?: Value];
  SetLocation: [id: Value];
  AddLocationDevice: [id: Value, type?: string, label?: string, is_reg?: Value];

  // Deferred messages, directory search and pushed events
  AddDeferredEvent: [
    msgID: Value,
    type: string,
    time: Value,
    callid?: string,
    title?: string,
    state?: string,
    from?: string,
    fromAlias?: string,
    message?: string,
  ];
  /** The new state of deferred messages: of "all", or of those whose ids are listed with ";" between them. */
  UpdateDeferredEvent: [msgIds: string, state: string];
  UpdateDeferredEventCount: [type: string, oldCount: Value, newCount: Value];
  UserSearchStart: [searchStr: string, numResults: Value];
  UserSearchResult: [userid: string];
  UserSearchEnd: [];
  /** The data is the text of one event, XML or JSON. */
  JebEvent: [callid: string, data: string];
}
