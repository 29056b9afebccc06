; The installer, for the current user and without administrator rights. The shop's data lie in %APPDATA%\Quillmart,
; which nothing here may touch. KILOBYTES comes from make.ts.

; Packed as one piece, all would go through a temporary file first, and need its space twice.
SetCompressor lzma
SetCompressorDictSize 32

!include common.nsh
!include MUI2.nsh
!include WinVer.nsh
!include x64.nsh

!insertmacro Describe "Orvanta Setup"
InstallDir "$LOCALAPPDATA\Programs\Orvanta"
BrandingText "Orvanta ${VERSION}"
; A program with a file left out would fail only when that file is needed.
AllowSkipFiles off

!define ENTRY "Software\Microsoft\Windows\CurrentVersion\Uninstall\Orvanta"

!define MUI_ICON "${ICON}"
!define MUI_UNICON "${ICON}"
!define MUI_WELCOMEFINISHPAGE_BITMAP side.bmp
!define MUI_WELCOMEPAGE_TITLE "Install Orvanta ${VERSION}"
!define MUI_WELCOMEPAGE_TEXT "Orvanta will be installed for you on this computer. It needs no internet connection.$\n$\n\
  If an earlier version is there, close it first. Your business data stay as they are."
!define MUI_FINISHPAGE_TITLE "Orvanta is ready"
!define MUI_FINISHPAGE_TEXT "You will find it on the desktop and in the Start menu."
!define MUI_FINISHPAGE_RUN "$INSTDIR\Orvanta.exe"
!define MUI_FINISHPAGE_RUN_TEXT "Start Orvanta"
!define MUI_UNCONFIRMPAGE_TEXT_TOP "Orvanta will be removed from this computer. Your business data and backups stay."
!insertmacro MUI_PAGE_WELCOME
!insertmacro MUI_PAGE_INSTFILES
!insertmacro MUI_PAGE_FINISH
!insertmacro MUI_UNPAGE_CONFIRM
!insertmacro MUI_UNPAGE_INSTFILES
!insertmacro MUI_LANGUAGE English

; Windows refuses to delete a program that runs, so the runtime goes first: while it stays, nothing has changed. The rest
; goes by name, because the folder can be chosen on the command line and may hold other things.
!macro RemoveProgram
  ${Do}
    Delete "$INSTDIR\node.exe"
    ${IfNot} ${FileExists} "$INSTDIR\node.exe"
      ${Break}
    ${EndIf}
    ${If} ${Cmd} `MessageBox MB_RETRYCANCEL|MB_ICONEXCLAMATION \
      "Orvanta is running. Close it, then choose Retry. Nothing has been changed." /SD IDCANCEL IDCANCEL`
      SetErrorLevel 2
      Quit
    ${EndIf}
  ${Loop}
  RMDir /r "$INSTDIR\assets"
  RMDir /r "$INSTDIR\dist"
  RMDir /r "$INSTDIR\node_modules"
  RMDir /r "$INSTDIR\src"
  Delete "$INSTDIR\docs\bad-day.md"
  Delete "$INSTDIR\docs\mail.md"
  Delete "$INSTDIR\docs\shop.md"
  Delete "$INSTDIR\docs\sync.md"
  RMDir "$INSTDIR\docs"
  Delete "$INSTDIR\LICENSES.txt"
  Delete "$INSTDIR\Orvanta.exe"
  Delete "$INSTDIR\package.json"
  Delete "$INSTDIR\package-lock.json"
!macroend

; Makes the shortcut whose path is in $9. It carries the window's identity: by that the taskbar takes the two for one.
Function MakeShortcut
  CreateShortcut "$9" "$INSTDIR\Orvanta.exe"
  !insertmacro ComHlpr_CreateInProcInstance ${CLSID_ShellLink} ${IID_IPersistFile} r0 ""
  ${If} $0 P= 0
    Return
  ${EndIf}
  ${IPersistFile::Load} $0 '(r9, ${STGM_READWRITE})'
  ${IUnknown::QueryInterface} $0 '("${IID_IPropertyStore}", .r1)'
  ${If} $1 P<> 0
    !insertmacro SetText `${PKEY_AppUserModel_ID}` "${IDENTITY}"
    ${IPropertyStore::Commit} $1 ""
    ${IPersistFile::Save} $0 '(r9, 1)'
    ${IUnknown::Release} $1 ""
  ${EndIf}
  ${IUnknown::Release} $0 ""
FunctionEnd

Function .onInit
  ${IfNot} ${RunningX64}
  ${OrIfNot} ${AtLeastWin10}
    MessageBox MB_ICONSTOP "Orvanta needs the 64-bit edition of Windows 10 or later." /SD IDOK
    Abort
  ${EndIf}
  ; An earlier version goes first, and makes room.
  ${If} ${FileExists} "$INSTDIR\Uninstall.exe"
    ReadRegDWORD $0 HKCU "${ENTRY}" EstimatedSize
  ${EndIf}
  IntOp $0 ${KILOBYTES} - $0
  IntOp $0 $0 / 1024
  ; Other programs write meanwhile, and nobody can sell with half a program.
  IntOp $0 $0 + 100
  StrCpy $1 $INSTDIR 2
  System::Call 'kernel32::GetDiskFreeSpaceEx(t "$1\", *l .r2, p 0, p 0) i .r3'
  System::Int64Op $2 / 1048576
  Pop $2
  ${If} $3 <> 0
  ${AndIf} $2 < $0
    MessageBox MB_ICONSTOP "Orvanta needs $0 MB of free space on $1, and finds only $2 MB. Make room there, then \
      start this again. Nothing has been changed." /SD IDOK
    Abort
  ${EndIf}
FunctionEnd

Section
  !insertmacro RemoveProgram
  SetOutPath "$INSTDIR"
  ; The runtime comes last: half a program must not start.
  File /r /x node.exe "${PROGRAM}/*"
  File "${PROGRAM}/node.exe"
  WriteUninstaller "$INSTDIR\Uninstall.exe"

  StrCpy $9 "$SMPROGRAMS\Orvanta.lnk"
  Call MakeShortcut
  StrCpy $9 "$DESKTOP\Orvanta.lnk"
  Call MakeShortcut

  WriteRegStr HKCU "${ENTRY}" DisplayName "Orvanta"
  WriteRegStr HKCU "${ENTRY}" DisplayVersion "${VERSION}"
  WriteRegStr HKCU "${ENTRY}" DisplayIcon "$INSTDIR\Orvanta.exe"
  WriteRegStr HKCU "${ENTRY}" InstallLocation "$INSTDIR"
  WriteRegStr HKCU "${ENTRY}" UninstallString '"$INSTDIR\Uninstall.exe"'
  WriteRegStr HKCU "${ENTRY}" QuietUninstallString '"$INSTDIR\Uninstall.exe" /S'
  WriteRegDWORD HKCU "${ENTRY}" EstimatedSize ${KILOBYTES}
  WriteRegDWORD HKCU "${ENTRY}" NoModify 1
  WriteRegDWORD HKCU "${ENTRY}" NoRepair 1
SectionEnd

Section Uninstall
  !insertmacro RemoveProgram
  Delete "$SMPROGRAMS\Orvanta.lnk"
  Delete "$DESKTOP\Orvanta.lnk"
  DeleteRegKey HKCU "${ENTRY}"
  Delete "$INSTDIR\Uninstall.exe"
  RMDir "$INSTDIR"
SectionEnd
