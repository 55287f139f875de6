/*
 * Checks how a DP number, the kind of a device (uddd) and its schema lead to a Zigbee endpoint, to
 * an index within a group and to the endpoints that join groups. Lookups by device id need the
 * device to be registered through add() first, since they take its kind and schema from there. The
 * lookups by kind get the uddd directly.
 */
#include "rori_z3/models/endpoints.h"

#include "components/rori_z3/commands/command_world.h"

namespace {

using Endpoints = Commands;
using testing::ElementsAre;
using testing::IsEmpty;

TEST_F(Endpoints, EachDpHasItsEndpointAndGroup) {
    const struct {
        uint32_t uddd;
        uint8_t dpid;
        int endpoint, index;  // -1: none
    } cases[] = {
        {THREE_GANGS, 2, 2, 1},   {THREE_GANGS | 0xFFC00000, 210, 1, 0},
        {THREE_GANGS, 4, -1, -1}, {0x437, 8, 8, 7},
        {0x380, 2, 2, 1},         {0x320, 1, -1, -1},
        {0x408, 1, -1, -1},       {0x200422, 7, 7, 3},
        {0x10032A, 1, -1, -1},    {0xB10, 4, 65, -1},
        {0x10500, 2, 12, 1},      {0x200886, 44, 12, 5},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << std::hex << c.uddd);
        add(DEV, c.uddd);
        uint8_t endpoint = 0;
        int index = -1;
        EXPECT_EQ(rori_z3_get_ep_by_dp(DEV, c.dpid, endpoint) == 0 ? endpoint : -1, c.endpoint);
        // The two lookups fail independently: DP 4 of 0xB10 has endpoint 65 but no index.
        EXPECT_EQ(rori_z3_get_grp_indx_by_uddd(c.uddd, c.dpid, index), c.index < 0 ? -1 : 0);
        // A failed lookup must leave the index as it was, here at -1.
        EXPECT_EQ(index, c.index);
    }
    world_.has_script = true;
    TY_APS_FRAME_S frame = frame_of(DEV);
    EXPECT_EQ(rori_z3_set_ep_by_dp(1, frame), 0);
    EXPECT_EQ(frame.dstEp, 9);
}

TEST_F(Endpoints, AGroupIdNamesTheFirstEndpointWithItsIndex) {
    uint8_t endpoint = 0;
    // 4712 ends in 2, the index of the third gang, so endpoint 3 is found. 4713 ends in 3, which
    // no gang has.
    EXPECT_TRUE(rori_z3_get_ep_by_grp_indx(THREE_GANGS, 4712, endpoint) == 0 && endpoint == 3);
    EXPECT_TRUE(rori_z3_get_ep_by_grp_indx(0x2200861, 20003, endpoint) == 0 && endpoint == 3);
    EXPECT_EQ(rori_z3_get_ep_by_grp_indx(THREE_GANGS, 4713, endpoint), -1);
}

TEST_F(Endpoints, ThoseThatTheSchemaUsesJoinGroups) {
    const auto joining = [](uint32_t uddd, uint32_t uddd2 = 0, const char* schema = SCHEMA) {
        add(DEV, uddd, uddd2, schema);
        std::vector<uint8_t> endpoints;
        const int ret = rori_z3_get_dev_default_grp_eps(DEV, endpoints);
        EXPECT_EQ(ret, endpoints.empty() ? -1 : 0);
        return endpoints;
    };
    EXPECT_THAT(joining(THREE_GANGS), ElementsAre(1, 2, 3));
    // The schema narrows the choice: it has DP 8 alone, so endpoint 8 is the one that joins.
    EXPECT_THAT(joining(0x32F, 0, R"([{"id":8,"mode":"rw","type":"raw"}])"), ElementsAre(8));
    EXPECT_THAT(joining(0x281), ElementsAre(1)) << "none of its DPs has an endpoint";
    EXPECT_THAT(joining(THREE_GANGS, UDDD2_BCAST_GRP_DEL), ElementsAre(1));
    EXPECT_THAT(joining(0x2FF), IsEmpty());
    EXPECT_THAT(joining(0xB10), ElementsAre(64));

    // The 7 must vanish: an endpoint without an index is no error, but the list is emptied first.
    // DEV is still the 0xB10 from the line above.
    std::vector<int> indexes = {7};
    EXPECT_EQ(get_grpindexs_by_enpoint(DEV, 65, indexes), 0);
    EXPECT_THAT(indexes, IsEmpty());
}

}  // namespace
