/**
 * One program serves several front ends. What differs between them is data: code asks for a trait, never for a name.
 * A new difference is a new trait here, with a line on what it means. In these lines "it" is the front end.
 */
export interface FrontEnd {
  /** The date stands in front of a log line. */
  readonly datedLog: boolean;
  /** Log lines go to the console in styled segments: always, or in the logger's debug mode only. */
  readonly styledLog?: 'always' | 'debug';
  /** The host's log takes the bridge's answer form. */
  readonly logByCall?: boolean;
  /** A failing event subscriber is logged and the others still run. */
  readonly hidesSubscriberFailures: boolean;
  /** It runs in unit tests. */
  readonly unitTest?: boolean;
  /** The web services' facade is made only after the root has been built: always, or in unit tests only. */
  readonly lateFacade?: 'always' | 'unitTest';
  /** Which table of `unitPaths.ts` names its managers' units. Without one it has none. */
  readonly units?: 'others' | 'ui_web_And_ui_qort' | 'unitTest';
  /** Its start list names every manager that it wants. */
  readonly completeStartList?: boolean;
  /** What the log says of its modules as it starts. */
  readonly banner?: string;
  /** It places and takes calls through a SIP stack of its own: always, with a device, or as the user's phone decides. */
  readonly sipStack?: 'always' | 'withDevice' | 'byDevice';
  /** The host lets the user accept the servers' certificates before a login goes on. */
  readonly asksForCertificates?: boolean;
  /** It doesn't log in to the web services itself. */
  readonly refusesLogin?: boolean;
  /** A REST session: always, never, or (unless given) once the server's address and a session id are known. */
  readonly restSession?: 'always' | 'never';
  /** It uses no REST services beyond the session itself. */
  readonly withoutRestServices?: boolean;
  /** What it erases before a login: the server's cookies of the whole browser, or the page's own before a single sign-on. */
  readonly erasesCookies?: 'browser' | 'page';
  /** Nobody but the browser tells it of network changes. */
  readonly watchesNetwork?: boolean;
  /** Switching web services off that aren't logged in is no error: it starts with both channels on. */
  readonly startsWithBothChannels?: boolean;
  /** Its user may have moved his phone to the computer, which a logout gives back. */
  readonly movesPhone?: boolean;
  /** Its user's calls may ring at the computer: it asks the server how. */
  readonly asksComputerMode?: true;
  /** The language when neither address nor account names one. */
  readonly defaultLanguage?: string;
  /** Pictures and documents are where the servers say that they lie. */
  readonly keepsAddresses?: boolean;
  /** What it learns of people isn't kept for its next start. */
  readonly storesNobody?: boolean;
  /** The directory isn't asked whose a phone number is. */
  readonly looksNoNumbersUp?: boolean;
  /** Its tests follow each login, from an empty table of participants on. */
  readonly testsLogin?: boolean;
  /** The name that logs in to the web services, where the start page doesn't give the device's. */
  readonly applicationName?: string;
  /** Its start page names neither device nor server, or comes from the server itself. */
  readonly startPage?: 'ignored' | 'from the server';
  /** The host opens the event pipe itself. */
  readonly hostPipe?: true;
  /** The host names its softphone, in place of handing it over. */
  readonly namesSoftphone?: true;
  /** Commands reach the softphone unchecked, and what it returns comes back. */
  readonly directSoftphone?: true;
  /** It places video calls; on the desktop the softphone is told the windows that show them. */
  readonly videoCalls?: 'plain' | 'with windows';
  /** Of the host's two SIP stacks only the one that tells its events in XML is asked to show video. */
  readonly showsVideoOfOwnStackOnly?: true;
  /** The session server gives it a SIP account for video, to guests too. */
  readonly videoProfile?: true;
  /** How newer servers know which form of the softphone's configuration it reads. */
  readonly fileType?: string;
  /** Its softphone is configured by others. */
  readonly withoutConfigurationFile?: true;
  /** The device's address book: the phone's, or that of the desktop's mail client. */
  readonly addressBook?: 'phone' | 'desktop';
  /** The host tells of the phone's cellular call. */
  readonly hasCellularCalls?: true;
  /** Its softphone's sessions show as communications. */
  readonly showsSoftphoneCalls?: true;
  /** Unless the host wants otherwise, calls are placed from the device that the user has chosen for it. */
  readonly dialsFromChosenDevice?: true;
  /** The device from which the exchange places a call takes it by itself. */
  readonly answersOwnCalls?: true;
  /** Whoever comes into a conference is called where the session server finds him, and not at a number given. */
  readonly foundByServer?: true;
  /** The host hears that messages are open once it has heard that the user is among those who write. */
  readonly opensMessagesWithUser?: true;
  /** The host hears that a call is dialled, and only then that it rings. */
  readonly tellsOfDialedCalls?: true;
  /** The host hears of a communication before it has heard of anybody in it. */
  readonly showsEmptyCommunications?: true;
  /** Its host can tell at once which sessions the softphone still has. */
  readonly checksSessions?: true;
  /** What users of a PYX call server hang up there is named by the exchange's reference, unless the server is newer. */
  readonly callsByReference?: true;
  /** When a call ends, its messages stay open though nobody has written any. */
  readonly keepsEmptyMessages?: true;
  /** Whoever presents a document brings everybody into the messages first. */
  readonly presentsInMessages?: true;
  /** Whoever shares an application brings everybody into the messages first. */
  readonly sharesInMessages?: true;
  /** Its messages go out at once: nobody is asked whether their recipients are there. */
  readonly sendsAtOnce?: true;
  /** Whoever is written to counts as a favourite who is online. */
  readonly takesAllForOnline?: true;
  /** Its user is in the messages of the communications that he owns as soon as he signs in. */
  readonly rejoinsOwnMessages?: true;
  /**
   * It knows of communications what the session server tells: after a break the user's own audio has to be told again too,
   * and nobody reads what was written before.
   */
  readonly trustsServerOnly?: true;
  /** The rules by which the session server dials are loaded at the start. */
  readonly loadsDialingRules?: true;
  /** The user's meetings aren't loaded when he signs in, nor is his history, which comes after them. */
  readonly withoutMeetings?: true;
  /** While the session server can't be reached, its host hears nothing of meetings. */
  readonly hidesMeetingsOffline?: true;
  /** It is shown the whole history after each connection, without asking. */
  readonly wantsHistory?: true;
  /** In the history a call counts as a meeting when its record has a conference's title. */
  readonly namesMeetingsByRecord?: true;
  /** Seconds between two requests that hold the web-service session open. */
  readonly keepAlivePeriod: number;
}

const COMMON: FrontEnd = { datedLog: true, hidesSubscriberFailures: true, keepAlivePeriod: 120 };

const WEB_BANNER =
  'viewerForApplicationsSharingMgr, presentationManager, webRTCManager, ZukProtocolFakerWeb, nativeInterface';

const FRONT_ENDS: Record<string, FrontEnd> = {
  ui_android: {
    ...COMMON,
    units: 'others',
    banner: 'localSIP',
    sipStack: 'always',
    asksForCertificates: true,
    namesSoftphone: true,
    fileType: 'QOR_TABLET_ANDROID',
    videoCalls: 'plain',
    addressBook: 'phone',
    wantsHistory: true,
    hasCellularCalls: true,
    showsSoftphoneCalls: true,
    opensMessagesWithUser: true,
    presentsInMessages: true,
  },
  ui_qt: {
    ...COMMON,
    datedLog: false,
    styledLog: 'debug',
    units: 'others',
    banner: 'nativeInterface, localSIP',
    sipStack: 'byDevice',
    asksForCertificates: true,
    movesPhone: true,
    asksComputerMode: true,
    videoCalls: 'with windows',
    addressBook: 'desktop',
    checksSessions: true,
    showsSoftphoneCalls: true,
    dialsFromChosenDevice: true,
    answersOwnCalls: true,
    tellsOfDialedCalls: true,
    presentsInMessages: true,
    sharesInMessages: true,
  },
  ui_ipad: {
    ...COMMON,
    datedLog: false,
    logByCall: true,
    units: 'others',
    banner: 'nativeInterface, localSIP, socialNetworksManager',
    sipStack: 'always',
    asksForCertificates: true,
    hostPipe: true,
    fileType: 'QOR_TABLET_IOS',
    namesMeetingsByRecord: true,
    videoCalls: 'plain',
    showsVideoOfOwnStackOnly: true,
    showsSoftphoneCalls: true,
    presentsInMessages: true,
  },
  ui_desktop: {
    ...COMMON,
    styledLog: 'always',
    units: 'others',
    banner: 'nativeInterface, localSIP, socialNetworksManager, dicoManager',
    applicationName: 'QOR_PC_WINDOWS',
    startPage: 'ignored',
    showsSoftphoneCalls: true,
    dialsFromChosenDevice: true,
    foundByServer: true,
  },
  ui_web: {
    ...COMMON,
    hidesSubscriberFailures: false,
    lateFacade: 'always',
    units: 'ui_web_And_ui_qort',
    banner: WEB_BANNER,
    sipStack: 'withDevice',
    refusesLogin: true,
    withoutRestServices: true,
    watchesNetwork: true,
    startsWithBothChannels: true,
    keepsAddresses: true,
    storesNobody: true,
    looksNoNumbersUp: true,
    defaultLanguage: 'en',
    videoProfile: true,
    showsSoftphoneCalls: true,
    showsEmptyCommunications: true,
    keepsEmptyMessages: true,
    trustsServerOnly: true,
    sendsAtOnce: true,
    rejoinsOwnMessages: true,
    loadsDialingRules: true,
    withoutMeetings: true,
    hidesMeetingsOffline: true,
  },
  ui_web_mw: {
    ...COMMON,
    lateFacade: 'always',
    units: 'others',
    banner: WEB_BANNER,
    withoutRestServices: true,
    startsWithBothChannels: true,
    looksNoNumbersUp: true,
    showsEmptyCommunications: true,
    rejoinsOwnMessages: true,
    loadsDialingRules: true,
    withoutMeetings: true,
  },
  ui_qort: {
    ...COMMON,
    keepAlivePeriod: 900,
    lateFacade: 'unitTest',
    units: 'ui_web_And_ui_qort',
    banner: 'viewerForApplicationsSharingMgr, presentationManager, webRTCManager, nativeInterface',
    restSession: 'never',
    withoutRestServices: true,
    erasesCookies: 'page',
    applicationName: 'ZOBO_DESKTOP',
    startPage: 'from the server',
    withoutConfigurationFile: true,
    presentsInMessages: true,
    sharesInMessages: true,
  },
  ui_entry: {
    ...COMMON,
    lateFacade: 'unitTest',
    units: 'ui_web_And_ui_qort',
    erasesCookies: 'browser',
    applicationName: 'KV_ENTRY',
    startPage: 'ignored',
    showsSoftphoneCalls: true,
    callsByReference: true,
    dialsFromChosenDevice: true,
    tellsOfDialedCalls: true,
    presentsInMessages: true,
    sharesInMessages: true,
  },
  ui_TEMPLATE: {
    ...COMMON,
    units: 'others',
    erasesCookies: 'browser',
    applicationName: 'QOR_WEBSDK',
    startPage: 'ignored',
    tellsOfDialedCalls: true,
    presentsInMessages: true,
  },
  ui_test: {
    ...COMMON,
    hidesSubscriberFailures: false,
    unitTest: true,
    lateFacade: 'always',
    units: 'unitTest',
    completeStartList: true,
    banner: 'ZukProtocolFaker',
    sipStack: 'always',
    restSession: 'always',
    testsLogin: true,
    asksComputerMode: true,
    directSoftphone: true,
    takesAllForOnline: true,
    hasCellularCalls: true,
    showsSoftphoneCalls: true,
    showsEmptyCommunications: true,
    rejoinsOwnMessages: true,
  },
  ui_test_web: {
    ...COMMON,
    hidesSubscriberFailures: false,
    unitTest: true,
    startsWithBothChannels: true,
    rejoinsOwnMessages: true,
  },
};

export function frontEnd(applicationType: string | undefined): FrontEnd {
  return (applicationType !== undefined && FRONT_ENDS[applicationType]) || COMMON;
}
