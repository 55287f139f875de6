// The translation file of the radio's `mister`, with which the cloud's folder starts.
//
//   DP 1 on/off   2 level   3 a mode of the maker's own   4 humidity
//
// The cluster word 2882338824 is 0xABCD0008: the level cluster under the maker's code.
#pragma once

inline constexpr char MISTER_PRODUCT[] = "homemist00000001";

inline constexpr char MISTER_FILE[] =
    R"({"VID":43981,"MPID":1,"TPID":"homemist00000001","FVer":"1.0.0","EVer":"0.0.13",)"
    R"("ClusterDP":[)"
    R"({"Direct":1,"DP":{"DPID":1,"DPType":0,"MType":1,"MName":1},)"
    R"("Cluster":{"EPID":1,"CID":6,"SType":1,"SID":255,"Act":1,"MType":1,"MName":1,)"
    R"("MFmt":"[{\"T\":4,\"L\":1,\"F\":1}]"}},)"
    R"({"Direct":2,"DP":{"DPID":1,"DPType":0,"MType":1,"MName":1},)"
    R"("Cluster":{"EPID":1,"CID":6,"SType":2,"SID":0,"Act":5,"MType":1,"MName":1,)"
    R"("MFmt":"[{\"T\":8,\"L\":1,\"F\":1}]"}},)"
    R"({"Direct":1,"DP":{"DPID":2,"DPType":1,"MType":1,"MName":3},)"
    R"("Cluster":{"EPID":1,"CID":8,"SType":1,"SID":0,"Act":1,"MType":1,"MName":2,)"
    R"("MFmt":"[{\"T\":4,\"L\":1,\"F\":1},{\"T\":5,\"L\":2}]"}},)"
    R"({"Direct":2,"DP":{"DPID":2,"DPType":1,"MType":1,"MName":3},)"
    R"("Cluster":{"EPID":1,"CID":8,"SType":2,"SID":0,"Act":5,"MType":1,"MName":2,)"
    R"("MFmt":"[{\"T\":4,\"L\":1,\"F\":1}]"}},)"
    R"({"Direct":1,"DP":{"DPID":3,"DPType":3,"MType":1,"MName":0},)"
    R"("Cluster":{"EPID":1,"CID":2882338824,"SType":2,"SID":16384,"Act":4,)"
    R"("MType":1,"MName":0,"MFmt":"[{\"T\":96,\"L\":1,\"F\":1}]"},)"
    R"("Exp":{"EType":1,"Data":"{\"map\":[{\"dpV\":0,\"mtV\":16},{\"dpV\":1,\"mtV\":131}]}"}},)"
    R"({"Direct":2,"DP":{"DPID":3,"DPType":3,"MType":1,"MName":0},)"
    R"("Cluster":{"EPID":1,"CID":2882338824,"SType":2,"SID":16384,"Act":5,)"
    R"("MType":1,"MName":0,"MFmt":""},)"
    R"("Exp":{"EType":1,"Data":"{\"map\":[{\"dpV\":0,\"mtV\":16},{\"dpV\":1,\"mtV\":131}]}"}},)"
    R"({"Direct":2,"DP":{"DPID":4,"DPType":1,"MType":1,"MName":0},)"
    R"("Cluster":{"EPID":1,"CID":1029,"SType":2,"SID":0,"Act":5,"MType":1,"MName":0,)"
    R"("MFmt":"[{\"T\":5,\"L\":2,\"F\":1}]"},)"
    R"("Exp":{"EType":4,"Data":"{\"1\":\"(num+50)/100\"}"}}],)"
    R"("MTDes":{"Basic":"[{\"pidKey\":[{\"str\":\"Home Works_MIST1\"}]}]",)"
    R"("EPs":[{"EPID":1,"MTDevID":4080,"CIDs":[{"CID":6,"CType":64,"FMap":0}]}]},)"
    R"("ProData":"{\"EPs\":[{\"EPID\":1,\"GIndx\":0,)"
    R"(\"DPIDs\":[{\"ID\":1},{\"ID\":2},{\"ID\":3},{\"ID\":4}]}],)"
    R"(\"RTable\":[{\"CID\":6,\"EPID\":1,\"Num\":1,\"AIDs\":[0]},)"
    R"({\"CID\":8,\"EPID\":1,\"Num\":1,\"AIDs\":[0]},)"
    R"({\"CID\":2882338824,\"EPID\":1,\"Num\":1,\"AIDs\":[16384]},)"
    R"({\"CID\":1029,\"EPID\":1,\"Num\":1,\"AIDs\":[0]}],)"
    R"(\"WTable\":[{\"CID\":8,\"EPID\":1,\"AID\":16,\"AType\":33,\"Val\":\"0500\"}],)"
    R"(\"CTable\":[{\"EPID\":1,\"CID\":8,\"AID\":0,\"Min\":0,\"Max\":600,)"
    R"(\"Type\":32,\"Val\":\"01\"},)"
    R"({\"EPID\":1,\"CID\":2882338824,\"AID\":16384,\"Min\":0,\"Max\":600,)"
    R"(\"Type\":48,\"Val\":\"\"}]}"})";
